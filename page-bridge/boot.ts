/** What the bridge does by itself, from the moment the page's document is there until it goes. */
import { every, type Timer } from '../shared/clock.ts';
import type { PageContext } from './context.ts';

const QUIET_MS = 700;
const SNAPSHOT_INTERVAL_MS = 6_000;
const BALANCE_INTERVAL_MS = 350;
/** When the gateway lets work of our own begin. */
const FIRST_READS_MS = 1_100;

interface BootNeeds extends Pick<PageContext, 'window' | 'document' | 'clock' | 'log'> {
  snapshot: () => void;
  observeHeaderRevenueIncrease: () => void;
  inspectPurchaseMutations: (batch: readonly MutationRecord[]) => void;
  /** The first reads of Fansly's API. */
  begin: () => void;
}

/** Boots once, when the document has been parsed. */
export function bootWhenReady(needs: BootNeeds): void {
  const { document } = needs;
  if (document.readyState === 'loading') {
    document.addEventListener('DOMContentLoaded', () => boot(needs), { once: true });
  } else boot(needs);
}

function boot(needs: BootNeeds) {
  const { window, document, clock, log, snapshot, inspectPurchaseMutations, observeHeaderRevenueIncrease } =
    needs;
  log('The page bridge watches this page');
  clock.after(FIRST_READS_MS, needs.begin);

  let quiet: Timer | undefined;
  const snapshotWhenQuiet = () => {
    quiet?.cancel();
    quiet = clock.after(QUIET_MS, snapshot);
  };
  new MutationObserver((batch) => {
    // At once: a toast may be gone before the page is quiet.
    inspectPurchaseMutations(batch);
    snapshotWhenQuiet();
  }).observe(document, { childList: true, subtree: true, characterData: true });

  window.addEventListener('hashchange', snapshot);
  window.addEventListener('popstate', snapshot);
  // What floats above the page follows the message field.
  window.addEventListener('resize', snapshotWhenQuiet);
  every(clock, SNAPSHOT_INTERVAL_MS, snapshot);
  every(clock, BALANCE_INTERVAL_MS, observeHeaderRevenueIncrease);
  snapshot();
}
