/**
 * Knows the sales that were announced, and which of them a new report tells of.
 *
 * One sale is reported up to a dozen times: as a toast in each open page, as a message on the socket, in the list of
 * notifications, as a risen balance in each page's header and in the income statistics, each under an identity of its
 * own and up to minutes apart. Yet a fan may well buy twice for the same price. So:
 *
 * - Reports of one creator from different sources, of one amount, of buyers that may be the same and from about the
 *   same time, are one sale. One source never tells of a sale twice, so a second report of its own is a second sale.
 * - A risen total names no buyer. It is news only when the sales that it can hold don't add up to it.
 * - A page that has just loaded may draw an old toast again. Nothing tells it from that of a second equal sale, so there
 *   Fansly's records and totals decide.
 */
import type { Clock } from '../../shared/clock.ts';
import type { PurchaseAlert } from '../../shared/desktop-bridge.ts';
import { buyerKey, isVague, knowsKind } from './purchase-alert.ts';

const MEMORY_MS = 24 * 60 * 60_000;
/** A risen total may come this long before or after what tells more of the sale. */
const SAME_SALE_MS = 30_000;
/** Toasts and messages come at once, in all pages. */
const SAME_MOMENT_MS = 5_000;
/** As far as two clocks may disagree before more is known of them. */
const CLOCK_SLACK_MS = 45_000;
/** Totals follow a sale a little later. */
const TOTAL_DELAY_MS = 10_000;
/** What reaches a creator is the price less Fansly's share. */
const CREATORS_SHARE = 0.8;
const MAX_PRICE_FOR_INCOME = 1.5;

export interface SaleReport {
  alert: PurchaseAlert;
  /** The page or feed that it came from. */
  source: string;
  /** Fansly's own time of the sale, when it told one. */
  happenedAt?: number;
  takenAt: number;
  /** For a risen total: since when the total before was known. */
  risenSince?: number;
  /** For a risen total: what it can hold of a sale that wasn't known. */
  incomes?: readonly number[];
  /** A toast that may have been there before the page loaded. */
  mayBeOld?: boolean;
  /** What may be listed in a page that was just opened. If it is a toast, it comes again. */
  mayBeListed?: boolean;
}

export interface AnnouncedSale {
  /** All that told of it, the one that was announced first. */
  readonly reports: SaleReport[];
  readonly announcedAt: number;
  /** The totals that have risen by it. */
  readonly countedIn: Set<string>;
}

export interface TakenReport {
  /** The sales that it tells something of; none when it adds nothing. */
  sales: readonly AnnouncedSale[];
  isNews: boolean;
}

export interface AnnouncedSales {
  take(report: SaleReport): TakenReport;
  /** Takes a sale from before the watch began, which no toast or total tells of any more. */
  takePast(report: SaleReport): AnnouncedSale;
  /** Another name of a sale, by which it may come back. */
  remember: (sale: AnnouncedSale, fingerprint: string) => void;
}

const nothing: TakenReport = { sales: [], isNews: false };

export function createAnnouncedSales(clock: Pick<Clock, 'millis'>): AnnouncedSales {
  const sales = new Set<AnnouncedSale>();
  const fingerprints = new Map<string, { sale: AnnouncedSale; seenAt: number }>();
  /** How far Fansly's clock is ahead of this one, once a report that came at once has shown it. */
  let fanslyAhead: number | undefined;

  function take(report: SaleReport): TakenReport {
    forgetOld();
    const known = fingerprints.get(nameOf(report.alert, report.alert.fingerprint))?.sale;
    if (isVague(report.alert)) return known ? nothing : takeRise(report);

    if (report.happenedAt && report.alert.transport === 'websocket') {
      fanslyAhead = report.happenedAt - clock.millis();
    }
    const isKnownToo = () => ofCreator(report).some((other) => isEqualSale(other, report));
    if (report.mayBeOld && isKnownToo()) return nothing;
    const sale = known ?? findSameSale(report);
    if (!sale && report.mayBeListed && isKnownToo()) return nothing;
    if (sale) {
      sale.reports.push(known ? { ...report, ...timesOf(sale, report) } : report);
      remember(sale, report.alert.fingerprint);
      return { sales: [sale], isNews: false };
    }
    return { sales: [announce(report)], isNews: true };
  }

  function takePast(report: SaleReport): AnnouncedSale {
    const { fingerprint } = report.alert;
    const known = fingerprints.get(nameOf(report.alert, fingerprint))?.sale;
    if (known) return known;
    const sale = { reports: [report], announcedAt: clock.millis(), countedIn: new Set<string>() };
    remember(sale, fingerprint);
    return sale;
  }

  function takeRise(report: SaleReport): TakenReport {
    const total = report.source;
    const since = (report.risenSince ?? -Infinity) - TOTAL_DELAY_MS;
    const theirs = ofCreator(report);
    const uncounted = theirs.filter(
      ({ countedIn, announcedAt }) => !countedIn.has(total) && announcedAt >= since,
    );
    const sum = findSum(uncounted, report.alert.amountCents);
    const isFollowing = theirs.some(
      (sale) => isRecent(sale) && !sale.reports.every(({ alert }) => isVague(alert)),
    );
    for (const sale of sum ?? uncounted) sale.countedIn.add(total);
    if (sum || isFollowing) return nothing;
    const news = announce({ ...report, incomes: newIncomes(report, uncounted) });
    news.countedIn.add(total);
    return { sales: [news], isNews: true };
  }

  function announce(report: SaleReport): AnnouncedSale {
    const sale: AnnouncedSale = { reports: [report], announcedAt: clock.millis(), countedIn: new Set() };
    sales.add(sale);
    remember(sale, report.alert.fingerprint);
    return sale;
  }

  function remember(sale: AnnouncedSale, fingerprint: string) {
    fingerprints.set(nameOf(sale.reports[0]!.alert, fingerprint), { sale, seenAt: clock.millis() });
  }

  /** The one that is nearest in time. */
  function findSameSale(report: SaleReport): AnnouncedSale | undefined {
    const distance = (sale: AnnouncedSale) => Math.abs(timeOf(sale.reports[0]!) - timeOf(report));
    return ofCreator(report)
      .filter(({ reports }) =>
        reports.every(
          (other) => other.source !== report.source && mayBeOne(other, report) && areTogether(other, report),
        ),
      )
      .sort((a, b) => distance(a) - distance(b))[0];
  }

  function areTogether(known: SaleReport, report: SaleReport): boolean {
    if (known.happenedAt && report.happenedAt) {
      return Math.abs(known.happenedAt - report.happenedAt) < SAME_SALE_MS;
    }
    // A total has risen at some time since it was read before.
    const since = known.risenSince ?? Infinity;
    if (since <= timeOf(report) && timeOf(report) <= timeOf(known)) return true;
    const apart = Math.abs(timeOf(known) - timeOf(report));
    if (isVague(known.alert) || isVague(report.alert)) return apart < SAME_SALE_MS;
    // The list of notifications may come minutes late. It tells when each sale happened, on Fansly's clock.
    const isClockUnknown = fanslyAhead === undefined && Boolean(known.happenedAt || report.happenedAt);
    if (!isClockUnknown) return apart < SAME_MOMENT_MS;
    // What comes at once never follows long after the list that has its sale, whatever the clocks say.
    const [listed, seen] = known.happenedAt ? [known, report] : [report, known];
    if (seen.takenAt - listed.takenAt >= SAME_MOMENT_MS) return false;
    return apart < CLOCK_SLACK_MS || clock.millis() - known.takenAt < SAME_SALE_MS;
  }

  /** On this machine's clock. */
  const timeOf = ({ happenedAt, takenAt }: SaleReport): number =>
    happenedAt ? happenedAt - (fanslyAhead ?? 0) : takenAt;

  const ofCreator = (report: SaleReport) =>
    report.alert.creatorId ? [...sales].filter(({ reports }) => isOfCreator(reports[0]!, report)) : [];

  const isRecent = ({ announcedAt }: AnnouncedSale) => clock.millis() - announcedAt < SAME_SALE_MS;

  function forgetOld() {
    const oldest = clock.millis() - MEMORY_MS;
    for (const sale of sales) if (sale.announcedAt < oldest) sales.delete(sale);
    for (const [name, { seenAt }] of fingerprints) if (seenAt < oldest) fingerprints.delete(name);
  }

  return { take, takePast, remember };
}

/** Equal texts make equal fingerprints, also at different creators. */
const nameOf = ({ creatorId }: PurchaseAlert, fingerprint: string) => `${creatorId}:${fingerprint}`;

/** What comes back under a known name, as when its buyer was looked up, tells of the same moment. */
function timesOf(
  { reports }: AnnouncedSale,
  { alert }: SaleReport,
): Pick<SaleReport, 'takenAt' | 'happenedAt'> {
  const first = reports.find((report) => report.alert.fingerprint === alert.fingerprint) ?? reports[0]!;
  return { takenAt: first.takenAt, happenedAt: first.happenedAt };
}

const isOfCreator = (a: SaleReport, b: SaleReport) => a.alert.creatorId === b.alert.creatorId;

function mayBeOne(one: SaleReport, other: SaleReport): boolean {
  const [a, b] = [one.alert, other.alert];
  if (isVague(a) !== isVague(b)) return isVague(a) ? isPaidBy(one, b) : isPaidBy(other, a);
  if (a.amountCents !== b.amountCents) return false;
  const [buyerA, buyerB] = [buyerKey(a.buyer), buyerKey(b.buyer)];
  // What names no buyer doesn't know a tip from a purchase either.
  if (!buyerA || !buyerB) return true;
  const isOneKind = a.kind === b.kind || !knowsKind(a) || !knowsKind(b);
  return buyerA === buyerB && isOneKind && a.currency === b.currency;
}

const isEqualSale = ({ reports }: AnnouncedSale, report: SaleReport): boolean =>
  reports.every((other) => mayBeOne(other, report)) &&
  reports.some(({ alert }) => buyerKey(alert.buyer) === buyerKey(report.alert.buyer));

const isPaidBy = ({ alert, incomes = [alert.amountCents] }: SaleReport, { amountCents }: PurchaseAlert) =>
  incomes.some((income) => income === amountCents || Math.abs(income - amountCents * CREATORS_SHARE) <= 1);

/** What a total tells beside the known sales. Some count what was paid, and others what is left of it. */
function newIncomes({ alert }: SaleReport, known: readonly AnnouncedSale[]): number[] {
  const paid = known.reduce((sum, { reports }) => sum + reports[0]!.alert.amountCents, 0);
  return [0, 1, CREATORS_SHARE]
    .map((share) => alert.amountCents - Math.round(paid * share))
    .filter((income) => income > 0);
}

/** Sales that follow each other and add up to an income; null when there are none. */
function findSum(sales: readonly AnnouncedSale[], income: number): AnnouncedSale[] | null {
  for (let start = 0; start < sales.length; start += 1) {
    let [least, most] = [0, 0];
    for (let end = start; end < sales.length && least <= income; end += 1) {
      const { alert, incomes = [alert.amountCents] } = sales[end]!.reports[0]!;
      least += Math.min(...incomes) / MAX_PRICE_FOR_INCOME;
      most += Math.max(...incomes) / (isVague(alert) ? CREATORS_SHARE : 1);
      if (least <= income && income <= most) return sales.slice(start, end + 1);
    }
  }
  return null;
}
