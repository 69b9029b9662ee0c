import type { SyncEngine } from './sync-engine.ts';

/** What the rest of the shell wants of the sync that runs in the background. */
export type BackgroundSync = Pick<
  SyncEngine,
  'syncCreatorById' | 'triggerBackgroundSync' | 'ingestNetworkRevenue'
>;
