/*
 * Runs the app's start as soon as this module is loaded.
 */
import { startDovra } from './start.ts';

await startDovra();
