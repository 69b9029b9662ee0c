/** Has the service book sales whose buyer is known, each once. */
import type { Clock, Timer } from '../../shared/clock.ts';
import type { PurchaseAlert } from '../../shared/desktop-bridge.ts';
import type { WriteRuntimeLog } from '../runtime/log.ts';
import type { ServiceClient } from '../service/client.ts';
import type { AnnouncedSale } from './announced-sales.ts';
import { buyerKey, isVague } from './purchase-alert.ts';

/** What the service is told of a sale. */
export interface PurchaseImport {
  creatorId: number;
  type: 'tip' | 'purchase';
  amountCents: number;
  currency: string;
  /** The same sale never counts twice under one hash. */
  sourceHash: string;
  rawText: string;
  createdAt: string;
  fanslyMediaId: string;
  fan: { platform: 'fansly'; platformFanId: string; handle: string; displayName: string };
}

/** All that tells of a sale arrives within moments: one part knows the buyer, another the media. */
const GATHERING_MS = 1_000;

export interface Bookings {
  /** Books the sale soon, as far as its reports then say who paid. */
  book(sale: AnnouncedSale): void;
  /** The service has this sale already. */
  isBooked(sale: AnnouncedSale): void;
  /** Books at once what still waits. */
  finish: () => Promise<void>;
}

interface BookingOptions {
  service: Pick<ServiceClient, 'post'>;
  /** The service reports a booked sale back under its hash. */
  onBooking: (sale: AnnouncedSale, sourceHash: string) => void;
  clock: Clock;
  log: WriteRuntimeLog;
}

export function createBookings({ service, onBooking, clock, log }: BookingOptions): Bookings {
  const booked = new WeakSet<AnnouncedSale>();
  const waiting = new Map<AnnouncedSale, Timer>();

  function book(sale: AnnouncedSale) {
    if (booked.has(sale) || waiting.has(sale)) return;
    waiting.set(
      sale,
      clock.after(GATHERING_MS, () => void persistPurchaseAlert(sale)),
    );
  }

  async function persistPurchaseAlert(sale: AnnouncedSale) {
    waiting.get(sale)?.cancel();
    waiting.delete(sale);
    const purchase = booked.has(sale) ? null : purchaseImport(sale.reports);
    if (!purchase) return;
    booked.add(sale);
    onBooking(sale, purchase.sourceHash);
    try {
      const { ok, status } = await service.post('/api/internal/purchase', purchase);
      if (!ok) throw new Error(`HTTP ${status}`);
    } catch (error) {
      log('purchase-ingest', `failed: ${(error as Error).message}`);
    }
  }

  return {
    book,
    isBooked: (sale) => void booked.add(sale),
    finish: async () => void (await Promise.all([...waiting.keys()].map(persistPurchaseAlert))),
  };
}

/** Null when nobody told who paid. A risen total never does. */
function purchaseImport(reports: readonly PurchaseAlert[]): PurchaseImport | null {
  const detailed = reports.filter((report) => !isVague(report));
  const buyers = detailed.filter((report) => fanOf(report) !== null);
  const best = buyers.find(({ chatIdentityVerified }) => chatIdentityVerified) ?? buyers[0];
  if (!best?.creatorId) return null;
  return {
    creatorId: best.creatorId,
    type: best.kind,
    amountCents: best.amountCents,
    currency: best.currency,
    sourceHash: hashOf(detailed),
    rawText: best.rawText,
    createdAt: best.detectedAt,
    fanslyMediaId: detailed.map(({ fanslyMediaId }) => fanslyMediaId).find(Boolean) ?? '',
    fan: fanOf(best)!,
  };
}

function fanOf(alert: PurchaseAlert): PurchaseImport['fan'] | null {
  const { chatIdentityVerified, chatAccountId, chatHandle, chatDisplayName } = alert;
  const handle = ((chatIdentityVerified && chatHandle) || alert.buyer).replace(/^@/, '').trim();
  const isNamed = buyerKey(handle) !== '';
  const accountId = chatIdentityVerified ? chatAccountId : '';
  if (!accountId && !isNamed) return null;
  return {
    platform: 'fansly',
    platformFanId: accountId || `handle:${handle.toLowerCase()}`,
    handle: isNamed ? handle : '',
    displayName: chatDisplayName || (buyerKey(alert.buyer) ? alert.buyer : ''),
  };
}

/**
 * Fansly's own number of the sale is the surest. A sale that is known by its text alone needs the day beside it: a fan
 * who buys for the same price again, a week later, makes the same text.
 */
function hashOf(reports: readonly PurchaseAlert[]): string {
  const fingerprints = reports.map(({ fingerprint }) => fingerprint);
  const numbered = fingerprints.find((fingerprint) => /^fansly:\d{10,}$/.test(fingerprint));
  return numbered ?? `${fingerprints[0]}:${reports[0]!.detectedAt.slice(0, 10)}`;
}
