export { reconcileStoredOndiDeliveries } from './reconcile-deliveries.ts';
