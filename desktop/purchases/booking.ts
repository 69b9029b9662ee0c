/**
 * Has the service book sales, each once. Money moves only on what Fansly itself records: a numbered notification, with the
 * fan of its chat. A text that tells of a sale, as a toast does, holds names that people gave themselves, so it is but a
 * reason to look into Fansly's ledger.
 */
import type { Clock, Timer } from '../../shared/clock.ts';
import type { PurchaseAlert } from '../../shared/desktop-bridge.ts';
import { purchaseTextHash } from '../../shared/fansly/purchase-text.ts';
import type { WriteRuntimeLog } from '../runtime/log.ts';
import type { ServiceClient } from '../service/client.ts';
import type { AnnouncedSale, SaleReport } from './announced-sales.ts';
import { reportsByOffer } from './offered-fan.ts';
import type { ToldSale, ToldSales } from './told-sales.ts';
import { buyerKey, isRecorded, isToast, isVague, knowsKind } from './purchase-alert.ts';

/** What the service is told of a sale. */
export interface PurchaseImport {
  creatorId: number;
  type: 'tip' | 'purchase';
  amountCents: number;
  currency: string;
  /** Fansly's number of the sale. The same sale never counts twice under one hash. */
  sourceHash: string;
  /** Older builds book a toast under what it says. */
  toastHash: string;
  rawText: string;
  /** By Fansly's time. */
  createdAt: string;
  fanslyMediaId: string;
  fanslyFileId: string;
  fan: { platform: 'fansly'; platformFanId: string; handle: string; displayName: string };
  /** Older builds took whoever had the name. */
  isBuyerProven: true;
}

/** All that tells of a sale arrives within moments: one part knows the buyer, another the media. */
const GATHERING_MS = 1_000;
/** When a booking that has failed is tried again, or Fansly asked again. The last one goes on for a day. */
const RETRIES_MS = [2_000, 10_000, 60_000, 5 * 60_000, 10 * 60_000, 60 * 60_000];
/** Who has tipped may have no chat at all. When pages have looked for it so often, a text's name is looked for as well. */
const TRIES_BY_CHAT = 2;
const GIVE_UP_MS = 24 * 60 * 60_000;

export interface Bookings {
  /** Books the sale soon, as far as its reports then prove who paid. `session` is the Fansly session that told of it. */
  book(sale: AnnouncedSale, session: string): void;
  /** The service has this sale already. */
  isBooked(sale: AnnouncedSale): void;
  /** Makes a last try at once with what still waits. */
  finish: () => Promise<void>;
}

export interface BookingOptions {
  service: Pick<ServiceClient, 'post'>;
  /** Has the fan looked up in whose chat this was bought. What is found comes back as another report of the sale. */
  findBuyer: (purchase: PurchaseAlert, session: string) => void;
  /** Has the names looked up that the service lacks of this session's buyers. */
  findNames: (session: string) => void;
  /** Has the books of those read whom a text may mean, until Fansly's ledger has the sale. */
  toldSales: Pick<ToldSales, 'add' | 'isBooked'>;
  /** The service reports a booked sale back under its hash. */
  onBooking: (sale: AnnouncedSale, sourceHash: string) => void;
  clock: Clock;
  log: WriteRuntimeLog;
}

interface Waiting {
  timer: Timer;
  work: () => Promise<void>;
  /** Nothing more is known yet. A new report is a reason not to wait any longer. */
  isAsking: boolean;
}

export function createBookings(options: BookingOptions): Bookings {
  const { service, findBuyer, findNames, toldSales, onBooking, clock, log } = options;
  const booked = new WeakSet<AnnouncedSale>();
  /** Those that are looked for in Fansly's ledger. */
  const lookedFor = new WeakMap<AnnouncedSale, ToldSale>();
  const waiting = new Map<AnnouncedSale, Waiting>();
  let isEnding = false;

  function later(sale: AnnouncedSale, delayMs: number, isAsking: boolean, work: () => Promise<void>) {
    if (isEnding || clock.millis() - sale.announcedAt > GIVE_UP_MS) return;
    waiting.get(sale)?.timer.cancel();
    const due = () => {
      waiting.delete(sale);
      return work();
    };
    waiting.set(sale, { timer: clock.after(delayMs, () => void due()), work: due, isAsking });
  }

  function book(sale: AnnouncedSale, session: string) {
    if (booked.has(sale) || waiting.get(sale)?.isAsking === false) return;
    later(sale, GATHERING_MS, false, () => persistPurchaseAlert(sale, session));
  }

  /** Each try tells all that is known by then. */
  async function persistPurchaseAlert(sale: AnnouncedSale, session: string, tries = 0): Promise<void> {
    // Fansly's own word comes first, so the pages have had a try by then.
    const isUnknown = tries > 0 && !purchaseImport(sale.reports);
    const byOffer = isUnknown ? await reportsByOffer(service, sale.reports, session) : [];
    if (booked.has(sale)) return;
    const again = () => persistPurchaseAlert(sale, session, tries + 1);
    const pause = RETRIES_MS[tries] ?? RETRIES_MS.at(-1)!;
    const purchase = purchaseImport([...sale.reports, ...byOffer]);
    if (!purchase) {
      if (ask(sale, session, tries) && !waiting.has(sale)) later(sale, pause, true, again);
      return;
    }
    booked.add(sale);
    onBooking(sale, purchase.sourceHash);
    try {
      const { ok, status } = await service.post('/api/internal/purchase', purchase, session);
      if (!ok) throw new Error(`HTTP ${status}`);
      if (!purchase.fan.handle && !purchase.fan.displayName) findNames(session);
      const told = lookedFor.get(sale);
      if (told) toldSales.isBooked(told);
    } catch (error) {
      log('purchase-ingest', `failed: ${(error as Error).message}`);
      booked.delete(sale);
      later(sale, pause, false, again);
    }
  }

  /** Whether Fansly is to be asked again. */
  function ask(sale: AnnouncedSale, session: string, tries: number): boolean {
    const recorded = sale.reports.find(({ alert }) => isRecorded(alert));
    if (recorded) findBuyer(recorded.alert, session);
    if (!recorded || tries >= TRIES_BY_CHAT) lookInLedger(sale, session);
    return recorded !== undefined;
  }

  function lookInLedger(sale: AnnouncedSale, session: string) {
    const text = sale.reports.find(({ alert }) => !isVague(alert) && buyerKey(alert.buyer));
    if (!text || lookedFor.has(sale)) return;
    const { creatorId, rawText, amountCents } = text.alert;
    const told = { creatorId: creatorId!, session, text: rawText, amountCents, toldAt: text.takenAt };
    lookedFor.set(sale, told);
    toldSales.add(told);
  }

  return {
    book,
    isBooked: (sale) => void booked.add(sale),
    async finish() {
      isEnding = true;
      const last = [...waiting.values()];
      for (const { timer } of last) timer.cancel();
      await Promise.all(last.map(({ work }) => work()));
    },
  };
}

/** Null until Fansly has recorded the sale and its chat's fan is known. */
function purchaseImport(reports: readonly SaleReport[]): PurchaseImport | null {
  const alerts = reports.map(({ alert }) => alert).filter((alert) => !isVague(alert));
  const recorded = alerts.find(isRecorded);
  const buyer = alerts.find(
    (alert) => isRecorded(alert) && alert.chatIdentityVerified && alert.chatAccountId,
  );
  if (!recorded?.creatorId || !buyer) return null;
  const toast = reports.find(({ alert }) => isToast(alert));
  const happenedAt = reports.find((report) => report.happenedAt)?.happenedAt;
  const { amountCents, currency, fingerprint, detectedAt } = recorded;
  return {
    creatorId: recorded.creatorId,
    type: (alerts.find((alert) => buyerKey(alert.buyer) && knowsKind(alert)) ?? buyer).kind,
    amountCents,
    currency,
    sourceHash: fingerprint,
    toastHash: toast ? hashOfToast(toast) : '',
    rawText: (toast?.alert ?? buyer).rawText,
    createdAt: happenedAt ? new Date(happenedAt).toISOString() : detectedAt,
    fanslyMediaId: alerts.map(({ fanslyMediaId }) => fanslyMediaId).find(Boolean) ?? '',
    fanslyFileId: alerts.map(({ fanslyFileId }) => fanslyFileId).find(Boolean) ?? '',
    fan: {
      platform: 'fansly',
      platformFanId: buyer.chatAccountId,
      handle: buyer.chatHandle.replace(/^@/, '').trim(),
      displayName: buyer.chatDisplayName,
    },
    isBuyerProven: true,
  };
}

function hashOfToast({ takenAt, alert: { creatorId, kind, buyer, amountCents, currency } }: SaleReport) {
  const facts = [creatorId, kind, buyerKey(buyer), amountCents, currency].join(':');
  return `fansly-toast:${purchaseTextHash(facts)}:${new Date(takenAt).toISOString().slice(0, 16)}`;
}
