/** Has the service book sales whose buyer is known, each once. */
import type { Clock, Timer } from '../../shared/clock.ts';
import type { PurchaseAlert } from '../../shared/desktop-bridge.ts';
import { purchaseTextHash } from '../../shared/fansly/purchase-text.ts';
import type { WriteRuntimeLog } from '../runtime/log.ts';
import type { ServiceClient } from '../service/client.ts';
import type { AnnouncedSale, SaleReport } from './announced-sales.ts';
import { buyerKey, isNumbered, isVague, knowsKind } from './purchase-alert.ts';

/** What the service is told of a sale. */
export interface PurchaseImport {
  creatorId: number;
  type: 'tip' | 'purchase';
  amountCents: number;
  currency: string;
  /** The same sale never counts twice under one hash. */
  sourceHash: string;
  /** What stands for the hash as long as only toasts have told of the sale. */
  toastHash: string;
  /** Only a page that had just loaded told of it, so it may be one that was booked in an earlier run. */
  mayBeOld: boolean;
  rawText: string;
  createdAt: string;
  fanslyMediaId: string;
  fan: { platform: 'fansly'; platformFanId: string; handle: string; displayName: string };
}

/** All that tells of a sale arrives within moments: one part knows the buyer, another the media. */
const GATHERING_MS = 1_000;
/** Longer than any report is late. */
const MEMORY_MS = 24 * 60 * 60_000;
/** When a booking that has failed is tried again. */
const RETRIES_MS = [2_000, 10_000, 60_000, 5 * 60_000];

export interface Bookings {
  /** Books the sale soon, as far as its reports then say who paid. `session` is the Fansly session that told of it. */
  book(sale: AnnouncedSale, session: string): void;
  /** The service has this sale already. */
  isBooked(sale: AnnouncedSale): void;
  /** Makes a last try at once with what still waits. */
  finish: () => Promise<void>;
}

interface BookingOptions {
  service: Pick<ServiceClient, 'post'>;
  /** Hears of a sale of which nobody has told who paid. */
  onNameless: (sale: AnnouncedSale) => void;
  /** The service reports a booked sale back under its hash. */
  onBooking: (sale: AnnouncedSale, sourceHash: string) => void;
  clock: Clock;
  log: WriteRuntimeLog;
}

interface Waiting {
  timer: Timer;
  work: () => Promise<void>;
}

export function createBookings({ service, onNameless, onBooking, clock, log }: BookingOptions): Bookings {
  /** What each sale was last booked under; null where the service has it from somebody else. */
  const booked = new WeakMap<
    AnnouncedSale,
    Pick<PurchaseImport, 'sourceHash' | 'toastHash' | 'mayBeOld'> | null
  >();
  const toastHashes = new Map<string, AnnouncedSale>();
  const waiting = new Map<AnnouncedSale, Waiting>();
  let isEnding = false;

  function later(sale: AnnouncedSale, delayMs: number, work: () => Promise<void>) {
    const due = () => {
      waiting.delete(sale);
      return work();
    };
    waiting.set(sale, { timer: clock.after(delayMs, () => void due()), work: due });
  }

  /** After its toast has been booked, a sale may still get Fansly's number, or prove to be no old one. */
  const isDone = (sale: AnnouncedSale) => {
    const name = booked.get(sale);
    if (!name) return name === null;
    if (name.mayBeOld && !isPerhapsOld(sale.reports)) return false;
    return name.sourceHash !== name.toastHash || !sale.reports.some(({ alert }) => isNumbered(alert));
  };

  function book(sale: AnnouncedSale, session: string) {
    if (isDone(sale) || waiting.has(sale)) return;
    later(sale, GATHERING_MS, async () => {
      if (!isDone(sale)) await persistPurchaseAlert(sale, session);
    });
  }

  /** Equal sales of one minute are numbered. */
  function ownToastHash(sale: AnnouncedSale, hash: string): string {
    for (const [old, { announcedAt }] of toastHashes) {
      if (clock.millis() - announcedAt > MEMORY_MS) toastHashes.delete(old);
    }
    let own = hash;
    for (let number = 2; (toastHashes.get(own) ?? sale) !== sale; number += 1) own = `${hash}:${number}`;
    toastHashes.set(own, sale);
    return own;
  }

  /** Each try tells all that is known by then. */
  async function persistPurchaseAlert(sale: AnnouncedSale, session: string, tries = 0): Promise<void> {
    const purchase = purchaseImport(sale.reports);
    if (!purchase) return onNameless(sale);
    const toastHash = booked.get(sale)?.toastHash ?? ownToastHash(sale, purchase.toastHash);
    const sourceHash = purchase.sourceHash || toastHash;
    booked.set(sale, { sourceHash, toastHash, mayBeOld: purchase.mayBeOld });
    onBooking(sale, sourceHash);
    try {
      const { ok, status } = await service.post(
        '/api/internal/purchase',
        { ...purchase, sourceHash, toastHash },
        session,
      );
      if (!ok) throw new Error(`HTTP ${status}`);
    } catch (error) {
      log('purchase-ingest', `failed: ${(error as Error).message}`);
      const delayMs = RETRIES_MS[tries];
      if (delayMs === undefined || isEnding) return;
      waiting.get(sale)?.timer.cancel();
      later(sale, delayMs, () => persistPurchaseAlert(sale, session, tries + 1));
    }
  }

  return {
    book,
    isBooked: (sale) => void (booked.has(sale) || booked.set(sale, null)),
    async finish() {
      isEnding = true;
      const last = [...waiting.values()];
      for (const { timer } of last) timer.cancel();
      await Promise.all(last.map(({ work }) => work()));
    },
  };
}

const isPerhapsOld = (reports: readonly SaleReport[]): boolean =>
  reports.every(({ alert, mayBeOld, mayBeListed }) => isVague(alert) || mayBeOld || mayBeListed);

/** Null when nobody told who paid. A risen total never does. */
function purchaseImport(reports: readonly SaleReport[]): PurchaseImport | null {
  const detailed = reports.filter(({ alert }) => !isVague(alert));
  const alerts = detailed.map(({ alert }) => alert);
  const buyers = alerts.filter((alert) => fanOf(alert) !== null);
  const best = buyers.find(({ chatIdentityVerified }) => chatIdentityVerified) ?? buyers[0];
  if (!best?.creatorId) return null;
  const happenedAt = detailed.find((report) => report.happenedAt)?.happenedAt;
  const numbered = alerts.find(isNumbered);
  return {
    creatorId: best.creatorId,
    type: (alerts.find((alert) => buyerKey(alert.buyer) && knowsKind(alert)) ?? best).kind,
    amountCents: best.amountCents,
    currency: best.currency,
    sourceHash: numbered?.fingerprint ?? '',
    toastHash: hashOfToast(detailed[0]!, best),
    mayBeOld: isPerhapsOld(reports),
    rawText: best.rawText,
    createdAt: happenedAt ? new Date(happenedAt).toISOString() : best.detectedAt,
    fanslyMediaId: alerts.map(({ fanslyMediaId }) => fanslyMediaId).find(Boolean) ?? '',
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
 * Where Fansly told no number of its own, what was said stands for it, with the minute: then two machines that see one
 * toast agree.
 */
function hashOfToast(
  { takenAt }: SaleReport,
  { creatorId, kind, buyer, amountCents, currency }: PurchaseAlert,
) {
  const facts = [creatorId, kind, buyerKey(buyer), amountCents, currency].join(':');
  return `fansly-toast:${purchaseTextHash(facts)}:${new Date(takenAt).toISOString().slice(0, 16)}`;
}
