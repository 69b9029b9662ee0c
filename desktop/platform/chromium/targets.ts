/** Keeps track of what the browser has open, so that a frame just created can be told apart by its address. */
import type { Protocol } from 'devtools-protocol';
import { PlatformError } from '../platform.ts';
import type { Connection } from './connection.ts';

type Target = Protocol.Target.TargetInfo;

const TIMEOUT_MS = 60_000;

export class Targets {
  readonly #targets = new Map<string, Target>();
  readonly #watchers = new Set<() => void>();

  /**
   * The listeners come before start(), because switching discovery on makes the browser report the
   * targets that exist already.
   */
  constructor(private readonly connection: Connection) {
    const { browser } = connection;
    browser.on('Target.targetCreated', ({ targetInfo }) => this.#update(targetInfo));
    browser.on('Target.targetInfoChanged', ({ targetInfo }) => this.#update(targetInfo));
    browser.on('Target.targetDestroyed', ({ targetId }) => this.#targets.delete(targetId));
  }

  async start(): Promise<void> {
    await this.connection.browser.send('Target.setDiscoverTargets', { discover: true });
  }

  /**
   * Empty for a target that is unknown or gone.
   */
  title(targetId: string): string {
    return this.#targets.get(targetId)?.title ?? '';
  }

  /** The next page that fits, or one that is there already. */
  find(fits: (target: Target) => boolean): Promise<Target> {
    // Settles once: a hit stops the timer, and the timeout takes the watcher away, so neither
    // leaves anything behind.
    return new Promise((resolve, reject) => {
      const timer = setTimeout(() => {
        this.#watchers.delete(look);
        reject(new PlatformError('TIMEOUT', 'The page did not appear'));
      }, TIMEOUT_MS);
      const look = () => {
        const target = [...this.#targets.values()].find(fits);
        if (!target) return;
        clearTimeout(timer);
        this.#watchers.delete(look);
        resolve(target);
      };
      this.#watchers.add(look);
      // The first look covers a target that is there already. Later ones come from #update().
      look();
    });
  }

  #update(target: Target) {
    // Replaces what was known, so a target that did not fit when created can fit once its address
    // has changed.
    this.#targets.set(target.targetId, target);
    // Goes over a copy, since a look that finds its target removes itself from the set.
    for (const look of [...this.#watchers]) look();
  }
}
