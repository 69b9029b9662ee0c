import { mkdirSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';
import type { Clock } from '../../shared/clock.ts';
import type { AppWindow } from '../platform/platform.ts';
import type { WriteRuntimeLog } from '../runtime/log.ts';

/** Writes a picture of the window some seconds after each load: the proof that an installed app starts. */
export function takeStartupPictures(
  window: AppWindow,
  path: string,
  clock: Clock,
  log: WriteRuntimeLog,
): void {
  const take = async () => {
    if (!window.open) return;
    try {
      const picture = await window.capture();
      mkdirSync(dirname(path), { recursive: true });
      writeFileSync(path, picture);
      log('windows-proof', `startup screenshot captured: ${path}`);
    } catch (error) {
      log('windows-proof', `startup screenshot failed: ${String(error)}`);
    }
  };
  window.page.on('load-finished', () => void clock.after(4_000, () => void take()));
}
