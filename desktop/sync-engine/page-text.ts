import type { Clock } from '../../shared/clock.ts';
import type { Page } from '../platform/platform.ts';

const READ_TIMEOUT_MS = 10_000;

/** The page's visible text. A page that hangs fails instead of holding up everybody else. */
export type ReadPage = (page: Page, script?: string) => Promise<string>;

export const createReadPage =
  (clock: Pick<Clock, 'after'>): ReadPage =>
  (page, script = `document.body?.innerText ?? ''`) =>
    new Promise((resolve, reject) => {
      const timer = clock.after(READ_TIMEOUT_MS, () => reject(new Error('page_not_responding')));
      page
        .run(script)
        .then((text) => resolve(String(text)), reject)
        .finally(() => timer.cancel());
    });
