import { PlatformError } from './platform.ts';

/** The folder name of a persistent partition. Names become folders that get cleared, so nothing else passes. */
export function partitionFolder(name: string): string {
  const folder = /^persist:([A-Za-z0-9_-]{1,255})$/.exec(name)?.[1];
  if (!folder) throw new PlatformError('INVALID_PARTITION', 'Invalid partition name');
  return folder;
}
