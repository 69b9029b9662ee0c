/**
 * Counts equal toasts. A fan who tips the same again makes the same text, and so does a page that draws a toast anew or
 * lists old sales. What tells them apart is how they go: a toast does so by itself, within moments, while what a page
 * lists stays until the page changes. So where a text may be an old one, the sale is reported once it has gone.
 */
import type { PurchaseSignal } from '../../shared/fansly/purchase-text.ts';
import type { PageContext } from '../context.ts';
import type { DetectedPurchase } from './alerts.ts';

const TOAST_MS = 30_000;
/** By then a page has drawn what it holds. */
const ARRIVAL_MS = 10_000;
/** By then the contents of the address before have gone. */
const LEAVING_MS = 2_000;
/**
 * What comes in the place of another, or together with it, is the same toast. Another address may take until it has drawn
 * all.
 */
const REDRAWN_MS = 1_000;

interface Sighting {
  purchase: PurchaseSignal;
  node: Element;
  seenAt: number;
  /** Once it has gone: until when it may be drawn anew. */
  returnsUntil?: number;
  /** It is a sale if it goes as a toast does. */
  isDoubtful: boolean;
}

interface SightingNeeds extends Pick<PageContext, 'window' | 'clock'> {
  /** With `notify` off the toast only counts as seen. */
  report: (purchase: DetectedPurchase, notify: boolean) => void;
}

export function createToastSightings({ window, clock, report }: SightingNeeds) {
  const loadedAt = clock.millis();
  let sightings: Sighting[] = [];
  let address = window.location.pathname;
  let movedAt = -Infinity;

  const isWithin = (since: number, ms: number) => clock.millis() - since < ms;

  /** Hears of every change of the page. */
  function followPage() {
    const { pathname } = window.location;
    if (pathname !== address) {
      address = pathname;
      movedAt = clock.millis();
    }
    if (sightings.length === 0) return;
    sightings = sightings.filter(({ returnsUntil = Infinity }) => returnsUntil > clock.millis());
    for (const sighting of sightings) {
      if (!sighting.returnsUntil && !sighting.node.isConnected) leave(sighting);
    }
  }

  function leave(sighting: Sighting) {
    const isLeft = isWithin(movedAt, LEAVING_MS);
    const returnsUntil = clock.millis() + (isLeft ? ARRIVAL_MS : REDRAWN_MS);
    sighting.returnsUntil = returnsUntil;
    if (!sighting.isDoubtful || isLeft || !isWithin(sighting.seenAt, TOAST_MS)) return;
    clock.after(REDRAWN_MS, () => {
      if (sighting.returnsUntil !== returnsUntil) return;
      report({ ...sighting.purchase, seenAt: new Date(sighting.seenAt).toISOString() }, true);
    });
  }

  /** Takes a toast that the page has drawn, or with `isHistory` one of many old sales. */
  function see(found: PurchaseSignal, node: Element, isHistory: boolean) {
    // The fingerprint names the address too, and a toast outlasts that.
    const equal = sightings.filter(({ purchase }) => purchase.rawText === found.rawText);
    const redrawn = equal.find(({ returnsUntil }) => returnsUntil);
    if (equal.some((sighting) => sighting.node === node)) return;
    if (redrawn) {
      redrawn.node = node;
      redrawn.returnsUntil = undefined;
      return;
    }
    if (equal.some(({ seenAt }) => isWithin(seenAt, REDRAWN_MS))) return;

    const seenAt = clock.millis();
    // With the time, because the next load of the page makes the same texts.
    const purchase = { ...found, fingerprint: `${found.fingerprint}:${seenAt.toString(36)}` };
    const isFresh = isWithin(loadedAt, ARRIVAL_MS);
    const hasMoved = !isFresh && isWithin(movedAt, ARRIVAL_MS);
    const isDoubtful = !isHistory && !isFresh && (hasMoved || equal.length > 0);
    sightings.push({ purchase, node, seenAt, isDoubtful });
    if (isHistory || equal.length === 0)
      report({ ...purchase, mayBeOld: isFresh, mayBeListed: hasMoved }, !isHistory);
  }

  return { followPage, see };
}
