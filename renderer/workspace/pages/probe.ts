/*
 * Keeps a timed probe running on the page in front. Changes of the front page or of the creators
 * restart it, with a look at once, one shortly after and then one per interval. Each look also
 * asks the page's own script for a snapshot, and the probe's reading is merged only if no other
 * reading has arrived meanwhile.
 */
import { every, type Timer } from '../../../shared/clock.ts';
import type { AppWindow } from '../../shell/app-window.ts';
import { hostedCreators, type Front } from './front.ts';
import type { StoreApi } from 'zustand/vanilla';
import { mergeProbe } from './page-state.ts';
import type { FanslyPages } from './pages.ts';
import { readFanslyPage } from './probe-script.ts';
import { runInPage } from './run-in-page.ts';

const EARLY_MS = 900;
const INTERVAL_MS = 12_000;

/** Looks into the page in front now and then, in case its own script stays silent. Answers how to stop. */
export function fanslySnapshotPollEffect(
  { environment: { clock }, workspace }: AppWindow,
  pages: FanslyPages,
  front: StoreApi<Front>,
): () => void {
  const hosted = hostedCreators(workspace);
  // Shared by successive runs, so a restart doesn't start a second look at a page while one is
  // still under way. The skipped look is made up for by a later timer.
  const probing = new Set<number>();
  let stopRun = () => {};
  let followed = '';

  function run(creatorId: number) {
    let cancelled = false;
    const tick = async () => {
      const page = pages.element(creatorId);
      if (!page?.run || probing.has(creatorId)) return;
      probing.add(creatorId);
      // Must be read before the request goes out, or an answer that came quickly would not show as
      // a change.
      const before = pages.states.getState()[creatorId]?.sentAt;
      try {
        pages.requestSnapshot(creatorId);
        const reading = await runInPage(page, readFanslyPage);
        // The page's script may have answered meanwhile. It sees more, and its word is newer.
        const isLatest = pages.states.getState()[creatorId]?.sentAt === before;
        if (reading && !cancelled && isLatest) {
          pages.update(creatorId, (state) => mergeProbe(state, reading, clock.now()));
        }
      } catch {
        // The next tick tries again.
      } finally {
        probing.delete(creatorId);
      }
    };
    void tick();
    const timers: Timer[] = [
      clock.after(EARLY_MS, () => void tick()),
      every(clock, INTERVAL_MS, () => void tick()),
    ];
    return () => {
      // A look under way can't be called back, so its result is dropped when it arrives.
      cancelled = true;
      timers.forEach((timer) => timer.cancel());
    };
  }

  const follow = () => {
    const { creatorId } = front.getState();
    // With 7 in front and 7 and 8 open this is "7,7,8". A change of chat or of a creator's figures
    // leaves it equal, so the timers aren't restarted for it.
    const wanted = [creatorId, ...hosted().map(({ id }) => id)].join();
    if (wanted === followed) return;
    followed = wanted;
    stopRun();
    stopRun = creatorId ? run(creatorId) : () => {};
  };
  // Subscriptions report only later changes, so the page already in front needs this first call.
  follow();
  const stops = [front.subscribe(follow), workspace.creators.state.subscribe(follow)];
  return () => {
    stops.forEach((stop) => stop());
    stopRun();
  };
}
