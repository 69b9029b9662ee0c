/** Reaches sessions that no page of the app is using, through blank pages that nobody sees. */
import { PlatformError } from '../platform.ts';
import type { ProtocolSession } from './connection.ts';
import type { Frame, Frames } from './frames.ts';
import type { ChromiumPage } from './page.ts';
import type { ChromiumPartition, PartitionPages } from './partition.ts';

/** Operations on a session come in series, so its blank page is kept for a moment. */
const KEEP_MS = 3_000;

/**
 * A blank page held open for one partition. The frame is a promise, so that users who come during
 * the opening share it. The timer runs only while there are no users.
 */
interface Keeper {
  frame: Promise<Frame>;
  users: number;
  timer: NodeJS.Timeout | null;
}

export class SessionPages implements PartitionPages {
  readonly #keepers = new Map<ChromiumPartition, Keeper>();

  constructor(
    private readonly frames: () => Promise<Frames>,
    private readonly pages: () => Iterable<ChromiumPage>,
  ) {}

  /**
   * A blank page counts too, even one that is still opening.
   */
  hasLivePage(partition: ChromiumPartition): boolean {
    return this.#keepers.has(partition) || Boolean(this.#pageOf(partition));
  }

  /**
   * Prefers a page that is open anyway and falls back to a blank one. The action may run twice,
   * first on a page that goes away and then on the blank one, so it must bear repeating.
   */
  async use<Value>(
    partition: ChromiumPartition,
    action: (session: ProtocolSession) => Promise<Value>,
  ): Promise<Value> {
    const page = this.#pageOf(partition);
    if (page) {
      try {
        return await action(page.session);
      } catch (error) {
        // The page closed in between. What is done to sessions can be done twice.
        if (!(error instanceof PlatformError) || error.code !== 'GONE') throw error;
        page.ended();
      }
    }
    const keeper = this.#keepers.get(partition) ?? this.#keep(partition);
    // Nothing is awaited between finding the keeper and counting the new user, so the page can't
    // be released in between.
    if (keeper.timer) clearTimeout(keeper.timer);
    keeper.users += 1;
    try {
      return await action((await keeper.frame).session);
    } finally {
      keeper.users -= 1;
      // With two overlapping calls the count goes 2, 1, 0, and the wait begins at 0. The timer
      // does not keep the process alive.
      if (!keeper.users) keeper.timer = setTimeout(() => this.#release(partition, keeper), KEEP_MS).unref();
    }
  }

  /**
   * Runs scripts as a page of the given origin, without needing its server. It takes a frame of
   * its own and not the shared one, because it navigates and answers all requests; the frame goes
   * again even if the action fails.
   */
  async useOrigin<Value>(
    partition: ChromiumPartition,
    origin: string,
    action: (run: <Answer>(script: string) => Promise<Answer>) => Promise<Value>,
  ): Promise<Value> {
    const frame = await this.#blank(partition);
    const { session } = frame;
    try {
      // Every request of this page, its document's first of all, is answered here and never reaches the network.
      session.on('Fetch.requestPaused', ({ requestId }) => {
        const headers = [{ name: 'content-type', value: 'text/html' }];
        session
          .send('Fetch.fulfillRequest', { requestId, responseCode: 200, responseHeaders: headers, body: '' })
          .catch(() => undefined);
      });
      await Promise.all([
        session.send('Page.enable'),
        session.send('Network.enable', {}),
        session.send('Fetch.enable', {}),
      ]);
      // Otherwise a service worker that the origin has registered could answer in place of the
      // handler above.
      await session.send('Network.setBypassServiceWorker', { bypass: true });
      const { errorText } = await session.send('Page.navigate', { url: new URL('/', origin).href });
      if (errorText) throw new Error(`${origin} could not be opened: ${errorText}`);
      return await action(async <Answer>(expression: string) => {
        // The answer comes back by value, so a script has to end in something that can be
        // serialised. An exception in it arrives as part of the answer and is thrown here.
        const answer = await session.send('Runtime.evaluate', { expression, returnByValue: true });
        if (answer.exceptionDetails) throw new Error(answer.exceptionDetails.exception?.description);
        return answer.result.value as Answer;
      });
    } finally {
      await frame.remove();
    }
  }

  #pageOf(partition: ChromiumPartition): ChromiumPage | null {
    for (const page of this.pages()) if (page.alive && page.partition === partition) return page;
    return null;
  }

  #keep(partition: ChromiumPartition): Keeper {
    const keeper: Keeper = { frame: this.#blank(partition), users: 0, timer: null };
    // A failed opening is forgotten, so that the next use tries again.
    keeper.frame.catch(() => this.#keepers.delete(partition));
    this.#keepers.set(partition, keeper);
    return keeper;
  }

  /**
   * Leaves the map first, so that a use from now on opens a new page and does not get the one
   * being removed.
   */
  #release(partition: ChromiumPartition, keeper: Keeper) {
    this.#keepers.delete(partition);
    keeper.frame.then((frame) => frame.remove()).catch(() => undefined);
  }

  async #blank(partition: ChromiumPartition): Promise<Frame> {
    const frames = await this.frames();
    return frames.open({ kind: 'hidden', partition: partition.folder, width: 100, height: 100 });
  }
}
