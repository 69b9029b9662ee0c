/**
 * Whoever is signed in to the window may not see every creator. The service decides it as for its own routes, by the
 * sign-in that the window's requests carry, so nothing has to be kept here. All that tells of a creator asks first.
 */
import type { Clock } from '../../shared/clock.ts';
import type { MainWindow } from './main-window.ts';

const ATTEMPTS = 10;
const PAUSE_MS = 1_000;

/** Whether she is to be seen in the window now. What names no creator tells of all of them. */
export type MaySeeCreator = (creatorId: number | null) => Promise<boolean>;

/** What is left of a list for the window. */
export async function onlySeen<Item extends { creatorId?: number }>(
  items: readonly Item[],
  maySeeCreator: MaySeeCreator,
): Promise<Item[]> {
  const isSeen = await Promise.all(items.map(({ creatorId }) => maySeeCreator(creatorId ?? null)));
  return items.filter((_item, index) => isSeen[index]);
}

export function createMaySeeCreator(
  mainWindow: Pick<MainWindow, 'page'>,
  clock: Pick<Clock, 'after'>,
): MaySeeCreator {
  /** 0 while nobody answers. */
  const ask = async (creatorId: number | null) => {
    const request = `fetch('/api/creators/${creatorId ?? 'all'}/shown', { method: 'HEAD' })`;
    const status = await mainWindow.page?.run<number>(`${request}.then(({ status }) => status)`);
    return status ?? 0;
  };

  return async (creatorId) => {
    for (let attempt = 1; ; attempt++) {
      // The page may load anew at this moment, or the service be out of reach.
      const status = await ask(creatorId).catch(() => 0);
      if (status > 0 && status < 500) return status < 300;
      if (attempt === ATTEMPTS) return false;
      await new Promise<void>((resolve) => void clock.after(PAUSE_MS, resolve));
    }
  };
}
