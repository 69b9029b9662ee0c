/**
 * Tells equal toasts apart. A fan who buys for the same price again makes the same text, and so does a page that draws
 * an old sale anew. A toast goes within moments, while what a page lists stays for as long as its address: so once a
 * text has gone from a page that stood still, the next one like it is another sale.
 */
import type { PageContext } from '../context.ts';

const TOAST_MS = 30_000;
/** By then a page has drawn what it holds. */
const ARRIVAL_MS = 10_000;

interface Sighting {
  fingerprint: string;
  hasGone: boolean;
}

export function createToastNames({ window, clock }: Pick<PageContext, 'window' | 'clock'>) {
  const last = new Map<string, Sighting>();
  let address = window.location.pathname;
  let arrivedAt = clock.millis();

  const see = (text: string): Sighting => {
    // With the time, because the next load of the page makes the same texts.
    const sighting = { fingerprint: `${text}:${clock.millis().toString(36)}`, hasGone: false };
    last.set(text, sighting);
    return sighting;
  };

  return {
    /** Hears of every change of the page. */
    followPage() {
      const { pathname } = window.location;
      if (pathname === address) return;
      address = pathname;
      arrivedAt = clock.millis();
    },
    /** Whether the page has just come, and may be drawing what was there before. */
    isArriving: () => clock.millis() - arrivedAt < ARRIVAL_MS,
    /** The fingerprint of an old sale that the page shows. The next one like it is taken for the same. */
    nameOldSale: (text: string): string => see(text).fingerprint,
    /** The fingerprint of the sale that this element tells of. `text` is the fingerprint of its text. */
    nameToast(text: string, node: Element): string {
      const before = last.get(text);
      const sighting = before && !before.hasGone ? { ...before } : see(text);
      last.set(text, sighting);
      const page = window.location.pathname;
      clock.after(TOAST_MS, () => {
        sighting.hasGone = !node.isConnected && window.location.pathname === page;
      });
      return sighting.fingerprint;
    },
  };
}
