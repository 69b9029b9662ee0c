/**
 * Knows the sales that were announced, and which of them a new report tells of.
 *
 * One sale is reported up to a dozen times: as a toast in each open page, as a message on the socket, in the list of
 * notifications, as a risen balance in each page's header and in the income statistics, each under an identity of its
 * own and up to minutes apart. Yet a fan may well buy twice for the same price. So:
 *
 * - Reports from different sources within 30 seconds, of one amount and of buyers that may be the same, are one sale.
 *   One source never tells of a sale twice, so a second report of its own is a second sale.
 * - A risen total names no buyer. It is news only when the sales that were announced since the source's last rise
 *   don't add up to it.
 */
import type { Clock } from '../../shared/clock.ts';
import type { PurchaseAlert } from '../../shared/desktop-bridge.ts';
import { buyerKey, isVague } from './purchase-alert.ts';

const MEMORY_MS = 24 * 60 * 60_000;
const SAME_SALE_MS = 30_000;
/** What reaches a creator is the price less Fansly's share. */
const MAX_PRICE_FOR_INCOME = 1.5;

export interface AnnouncedSale {
  /** All that told of it, the one that was announced first. */
  readonly reports: PurchaseAlert[];
  readonly sources: Set<string>;
  readonly announcedAt: number;
  /** The next sale has the next number. */
  readonly number: number;
}

export interface AnnouncedSales {
  /** Takes in a report. `source` is the page or feed that it came from. Null when it adds nothing. */
  take(report: PurchaseAlert, source: string): { sale: AnnouncedSale; isNews: boolean } | null;
  /** Another name of a sale, by which it may come back. */
  remember: (sale: AnnouncedSale, fingerprint: string) => void;
}

export function createAnnouncedSales(clock: Pick<Clock, 'millis'>): AnnouncedSales {
  const sales = new Set<AnnouncedSale>();
  const fingerprints = new Map<string, { sale: AnnouncedSale; seenAt: number }>();
  /** The last sale that each source's total can have held when it rose. */
  const counted = new Map<string, number>();
  let lastNumber = 0;

  function take(report: PurchaseAlert, source: string) {
    forgetOld();
    const known = fingerprints.get(report.fingerprint)?.sale;
    if (isVague(report)) return known ? null : takeRise(report, source);

    const sale = known && isRecent(known) ? known : findSameSale(report, source);
    if (!sale) return known ? null : announce(report, source);
    sale.reports.push(report);
    sale.sources.add(source);
    remember(sale, report.fingerprint);
    return { sale, isNews: false };
  }

  function takeRise(report: PurchaseAlert, source: string) {
    const total = `${report.creatorId}:${source}`;
    const theirs = ofCreator(report);
    const uncounted = theirs.filter(({ number }) => number > (counted.get(total) ?? 0));
    const isExplained =
      theirs.some((sale) => isRecent(sale) && !sale.reports.every(isVague)) ||
      isSumOfSome(
        uncounted.map(({ reports }) => reports[0]!.amountCents),
        report.amountCents,
      );
    const news = isExplained ? null : announce(report, source);
    counted.set(total, lastNumber);
    return news;
  }

  function announce(report: PurchaseAlert, source: string) {
    lastNumber += 1;
    const sale: AnnouncedSale = {
      reports: [report],
      sources: new Set([source]),
      announcedAt: clock.millis(),
      number: lastNumber,
    };
    sales.add(sale);
    remember(sale, report.fingerprint);
    return { sale, isNews: true };
  }

  function remember(sale: AnnouncedSale, fingerprint: string) {
    fingerprints.set(fingerprint, { sale, seenAt: clock.millis() });
  }

  const findSameSale = (report: PurchaseAlert, source: string) =>
    ofCreator(report).find(
      (sale) =>
        !sale.sources.has(source) &&
        (isRecent(sale) || happenedTogether(sale.reports[0]!, report)) &&
        sale.reports.every((other) => mayBeOne(other, report)),
    );

  const ofCreator = ({ creatorId }: PurchaseAlert) =>
    creatorId ? [...sales].filter(({ reports }) => reports[0]!.creatorId === creatorId) : [];

  const isRecent = ({ announcedAt }: AnnouncedSale) => clock.millis() - announcedAt < SAME_SALE_MS;

  function forgetOld() {
    const oldest = clock.millis() - MEMORY_MS;
    for (const sale of sales) if (sale.announcedAt < oldest) sales.delete(sale);
    for (const [fingerprint, { seenAt }] of fingerprints) {
      if (seenAt < oldest) fingerprints.delete(fingerprint);
    }
  }

  return { take, remember };
}

/** The list of notifications may come a minute late. It tells when each sale happened. */
const happenedTogether = (a: PurchaseAlert, b: PurchaseAlert) =>
  Math.abs(Date.parse(a.detectedAt) - Date.parse(b.detectedAt)) < SAME_SALE_MS;

function mayBeOne(a: PurchaseAlert, b: PurchaseAlert): boolean {
  if (a.amountCents !== b.amountCents) return false;
  const [buyerA, buyerB] = [buyerKey(a.buyer), buyerKey(b.buyer)];
  // What names no buyer doesn't know a tip from a purchase either.
  if (!buyerA || !buyerB) return true;
  return buyerA === buyerB && a.kind === b.kind && a.currency === b.currency;
}

/** Whether sales that follow each other add up to an income. */
function isSumOfSome(prices: readonly number[], income: number): boolean {
  return prices.some((_, start) => {
    let sum = 0;
    return prices.slice(start).some((price) => {
      sum += price;
      return sum >= income && sum <= income * MAX_PRICE_FOR_INCOME;
    });
  });
}
