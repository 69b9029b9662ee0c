/**
 * Tells equal toasts apart. A fan who buys for the same price again makes the same text, and so does a page that draws
 * an old sale anew. A toast goes within moments, while what a page lists stays for as long as its address: so once a
 * text has gone from a page that stood still, the next one like it is another sale.
 */
import type { PageContext } from '../context.ts';

const TOAST_MS = 30_000;

interface Sighting {
  fingerprint: string;
  hasGone: boolean;
}

export function createToastNames({ window, clock }: Pick<PageContext, 'window' | 'clock'>) {
  const last = new Map<string, Sighting>();

  /** The fingerprint of the sale that this element tells of. `text` is the fingerprint of its text. */
  return function nameToast(text: string, node: Element): string {
    const before = last.get(text);
    const fingerprint = before?.hasGone
      ? `${text}:${clock.millis().toString(36)}`
      : (before?.fingerprint ?? text);
    const sighting = { fingerprint, hasGone: false };
    last.set(text, sighting);
    const page = window.location.pathname;
    clock.after(TOAST_MS, () => {
      sighting.hasGone = !node.isConnected && window.location.pathname === page;
    });
    return fingerprint;
  };
}
