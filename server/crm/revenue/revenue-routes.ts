/*
 * Receives income reports and turns them into bookings. A handler resolves the agency and creator
 * from the body, fixes the moment of the report, passes both to `book` under one of three
 * bookings, and then emits fresh state. The bookings hold the actual work on the daily totals and
 * the lifetime total, and take all they need from the report they are given. Only the end of a
 * sync round writes without a booking.
 */
import type { Request, Response } from 'express';
import { resolveAgencyIdInput } from '../../auth/agency-input.ts';
import { type Clock, stoppedAt } from '../../base/clock.ts';
import { refuse } from '../../base/errors.ts';
import type { FreshState } from '../../base/ports.ts';
import { type JsonObject, isRecord, recordOf, toText } from '../../base/values.ts';
import type { Book, Booking } from '../../store/booking.ts';
import { creatorCalendar, workspaceCalendar } from '../../store/calendars.ts';
import type { Reader, Writer } from '../../store/database.ts';
import type { CreatorRow } from '../../store/rows.ts';
import { findCreator } from '../creators/creators.ts';
import {
  applyRestOfMonth,
  applyRevenueSnapshotAbsolute,
  applyRevenueSnapshotDiff,
  clearCreatorMonthStats,
  isMonthAmongKnownDays,
  parseRevenueSnapshotPayload,
  stampSync,
  storeDay,
} from './revenue-snapshots.ts';
import { roundMonths } from './month-rounding.ts';
import { addLaterSales } from './revenue-ledger.ts';
import { normalizeMoney, toCents } from './revenue-values.ts';
import { beginToldPeriod, readToldPeriod } from './told-days.ts';

/** Sources that read Fansly through the creator's own session, which proves that the session works. */
const liveSources = {
  snapshot: [
    'visible-webview',
    'network-interceptor',
    'desktop-sync-engine',
    'sync-engine',
    'fansly-api',
    'earnings-dom',
  ],
  batch: ['fansly-api', 'fansly-api-monthly', 'desktop-sync-engine', 'sync-engine'],
};

/** What the sync engine reports of a creator's income. It names the agency and the creator in the body. */
export function createRevenueRoutes(deps: { db: Writer; clock: Clock; book: Book; freshState: FreshState }) {
  const { db, book, freshState } = deps;

  return { snapshot, batch, lifetime, syncComplete };

  /** One day's figures. */
  function snapshot(request: Request, response: Response): void {
    const { body, creator } = readReport(db, request.body);
    const { id: creatorId, agency_id: agencyId } = creator;
    const millis = deps.clock.millis();
    const source = toText(body.source) || 'desktop-sync-engine';
    // A source outside the list still has its figures booked, but says nothing about the session,
    // so the creator isn't marked as connected.
    const isRealtime = liveSources.snapshot.includes(source);

    if (isRealtime) markConnected(db, creatorId, deps.clock.now());
    // The figures come back from the booking because the day and currency are known only once the
    // body has been parsed with the creator's calendar.
    const { figures, deltaSummary, appliedCount } = book(snapshotBooking, creatorId, { body, millis });
    freshState.emitState({ agencyId, creatorId, isRealtime });
    const { day, currency } = figures;
    // Sums what this report has changed, not what the day amounts to.
    const total = Object.values(deltaSummary).reduce((sum, cents) => sum + cents, 0);
    response.json({
      ok: true,
      creatorId,
      snapshot: { ok: true, creatorId, agencyId, day, currency, appliedCount, deltaSummary, total },
      source,
    });
  }

  /** A run of days, all of them stored or none. With `told` they are all that there is in that period. */
  function batch(request: Request, response: Response): void {
    const { body, creator } = readReport(db, request.body);
    const { id: creatorId, agency_id: agencyId } = creator;
    const rows = rowsOf(body);
    const { timeZone } = workspaceCalendar(db, agencyId);
    // The workspace's zone is only a default: a zone named in `told` overrides it, as it is spread
    // later, and is compared below.
    const told = readToldPeriod(isRecord(body.told) && { timeZone, ...body.told });
    // No rows are fine with a told period, since that says that nothing was earned in it.
    if (rows.length === 0 && !told) refuse(400, 'rows are required');
    // It has changed since they were counted. The next sync counts them anew.
    if (told && told.timeZone !== timeZone) refuse(409, 'The days are those of another time zone');
    const isRealtime = isLiveBatch(body);
    const lifetimeTotalCents = toCents(body.lifetimeTotalCents);

    // Passes on the parsed period together with its zone, so that the booking can compare that
    // zone with the calendar in force when it does its work.
    book(batchBooking, creatorId, { body: { ...body, told }, millis: deps.clock.millis() });
    freshState.emitState({ agencyId, creatorId, isRealtime });
    response.json({ ok: true, creatorId, appliedCount: rows.length, lifetimeTotalCents });
  }

  /** The creator's earnings since the beginning. */
  function lifetime(request: Request, response: Response): void {
    const { body, creator } = readReport(db, request.body);
    const lifetimeTotalCents = toCents(body.lifetimeTotalCents);
    // Null means "not told" and leaves the stored gross as it is, whereas 0 would be written.
    const grossCents =
      typeof body.lifetimeGrossCents === 'number' ? normalizeMoney(body.lifetimeGrossCents) : null;
    book(lifetimeBooking, creator.id, { lifetimeTotalCents, grossCents, now: deps.clock.now() });
    freshState.emitState({ agencyId: creator.agency_id, creatorId: creator.id, isRealtime: true });
    response.json({ ok: true, creatorId: creator.id, lifetimeTotalCents });
  }

  /** The end of a sync round. */
  function syncComplete(request: Request, response: Response): void {
    const { creator } = readReport(db, request.body);
    const lastSyncAt = deps.clock.now();
    markConnected(db, creator.id, lastSyncAt);
    freshState.emitState({ agencyId: creator.agency_id, creatorId: creator.id, isRealtime: true });
    response.json({ ok: true, creatorId: creator.id, lastSyncAt });
  }
}

interface IncomeReport {
  body: JsonObject;
  /**
   * The moment of the report. The work derives today and its timestamps from it and not from the
   * running clock.
   */
  millis: number;
}

const snapshotBooking = {
  name: 'income of a day',
  // Parses the figures first, then chooses one of three ways to apply them. The answer joins the
  // figures with what the chosen way returns.
  work(db: Writer, creatorId: number, { body, millis }: IncomeReport) {
    const clock = stoppedAt(millis);
    const calendar = creatorCalendar(db, creatorId);
    const today = calendar.dayOf(millis);
    const figures = parseRevenueSnapshotPayload(body, calendar, millis);
    return { figures, ...apply() };

    function apply() {
      // Asked only of absolute figures. Where it holds, the function returns here, so neither the
      // clearing nor the usual storing below takes place.
      if (body.mode === 'absolute' && isMonthAmongKnownDays(db, creatorId, figures, today)) {
        return applyRestOfMonth(db, creatorId, figures, today, clock.now());
      }
      // Has to come before the figures are applied, or it could wipe what they have just written.
      if (body.replaceMonth === true) clearCreatorMonthStats(db, creatorId, today);
      // Any mode but `absolute`, a missing one included, is applied as a difference.
      const applyFigures = body.mode === 'absolute' ? applyRevenueSnapshotAbsolute : applyRevenueSnapshotDiff;
      return applyFigures(db, creatorId, figures, clock.now());
    }
  },
} satisfies Booking<IncomeReport>;

/**
 * Drops entries that aren't records, so the `appliedCount` of a batch leaves them out too.
 */
const rowsOf = ({ rows }: JsonObject) => (Array.isArray(rows) ? rows.filter(isRecord) : []);
/**
 * A batch without a source counts as `fansly-api` and hence as live.
 */
const isLiveBatch = ({ source }: JsonObject) => liveSources.batch.includes(toText(source) || 'fansly-api');

export const batchBooking = {
  name: 'income of many days',
  // Stores the days in a fixed order: parse them, open the told period, store each day, then round
  // the months and add later sales. If the zone no longer fits, the list of days is empty and the
  // period is left alone, but the sync stamp and a lifetime total sent along are still written.
  work(db: Writer, creatorId: number, { body, millis }: IncomeReport) {
    const calendar = creatorCalendar(db, creatorId);
    const today = calendar.dayOf(millis);
    const now = stoppedAt(millis).now();
    const told = readToldPeriod(body.told);
    if (isLiveBatch(body)) markConnected(db, creatorId, now);
    // Another machine may have brought another zone meanwhile. Then the next sync counts these days anew.
    const isOfZone = !body.told || told?.timeZone === calendar.timeZone;
    const days = (isOfZone ? rowsOf(body) : []).map(
      ({ day, currency, totals = {}, units, replaceMonth }) => ({
        ...parseRevenueSnapshotPayload({ day, currency, totals, units }, calendar, millis),
        replaceMonth,
      }),
    );
    // Only dollar days count as told and get rounded; the rounding reads no other currency.
    const inDollars = days.filter(({ currency }) => currency === 'USD').map(({ day }) => day);
    const isTold = told && isOfZone;
    // If this yields a day, that day's row is passed over in the loop below and no later sales are
    // added to the period.
    const toldFurther = isTold
      ? beginToldPeriod(db, creatorId, told, { toldDays: inDollars, today })
      : undefined;
    for (const { replaceMonth, ...figures } of days) {
      // A told period has emptied its days already.
      if (replaceMonth === true && !told) clearCreatorMonthStats(db, creatorId, today);
      if (figures.day === toldFurther) continue;
      storeDay(db, creatorId, figures, now);
    }
    stampSync(db, creatorId, now);
    // Needs the days in place, because it rounds the running sum of the month. Two days of 1.4
    // cents each make 2.8, so the first gets 1 cent and the second 2, not 1 and 1.
    roundMonths(db, creatorId, inDollars);
    if (isTold && !toldFurther) addLaterSales(db, creatorId, told);
    // Without a number here the stored lifetime total stays. The gross isn't passed at all and so
    // stays in any case.
    if (typeof body.lifetimeTotalCents === 'number') {
      upsertCreatorLifetimeRevenue(db, creatorId, { total: toCents(body.lifetimeTotalCents) }, now);
    }
  },
  // The later of two batches stands for both if both tell a period and its own encloses the
  // earlier one. From the 1st until the 20th covers from the 5th until the 18th; from the 6th it
  // wouldn't, as the 5th would be lost. Otherwise the answer is undefined.
  together(later, earlier) {
    const [told, before] = [later, earlier].map(({ body }) => readToldPeriod(body.told));
    const isCovered = told && before && told.fromDay <= before.fromDay && told.until >= before.until;
    return isCovered ? later : undefined;
  },
} satisfies Booking<IncomeReport>;

interface LifetimeReport {
  lifetimeTotalCents: number;
  /** Null where it isn't known. */
  grossCents: number | null;
  /**
   * When the total was read. It is compared with the creator's `lifetime_synced_at` to decide
   * which of two readings is newer.
   */
  now: string;
}

const lifetimeBooking = {
  name: 'lifetime income',
  work: (db: Writer, creatorId: number, { lifetimeTotalCents, grossCents, now }: LifetimeReport) =>
    upsertCreatorLifetimeRevenue(db, creatorId, { total: lifetimeTotalCents, gross: grossCents }, now),
  together: (later) => later,
} satisfies Booking<LifetimeReport>;

export const incomeBookings = [snapshotBooking, batchBooking, lifetimeBooking];

/**
 * Each handler starts here. The creator is looked up within the resolved agency only, so a
 * reference to another agency's creator ends in 404 before anything is written.
 */
function readReport(db: Reader, raw: unknown): { body: JsonObject; creator: CreatorRow } {
  const body = recordOf(raw);
  const agencyId = resolveAgencyIdInput(db, body.agencyId);
  const creator = resolveCreatorByReference(db, body.creatorReference, agencyId);
  return { body, creator: creator ?? refuse(404, 'Creator not found') };
}

/** The agency's creator with the reference's id, else with its identity on the platform. */
function resolveCreatorByReference(db: Reader, reference: unknown, agencyId: number): CreatorRow | undefined {
  // A reference that isn't a record finds nobody, which the caller turns into 404.
  if (!isRecord(reference)) return undefined;
  return (
    findCreator(db, reference.id, agencyId) ??
    db.get<CreatorRow>('SELECT * FROM creators WHERE agency_id = ? AND platform_creator_id = ?', [
      agencyId,
      toText(reference.platformCreatorId),
    ])
  );
}

/**
 * An empty or `manual` source becomes `webview`, while a more specific one is kept. The sync time
 * moves on in either case.
 */
const markConnected = (db: Writer, creatorId: number, now: string) =>
  db.run(
    `UPDATE creators SET connection_status = 'connected',
       connection_source = IIF(COALESCE(connection_source, '') IN ('', 'manual'), 'webview', connection_source),
       last_sync_at = @now, updated_at = @now
     WHERE id = @creatorId`,
    { creatorId, now },
  );

/** Fansly's own total, which refunds lower. Of two readings the later one holds, whichever machine brings it. */
function upsertCreatorLifetimeRevenue(
  db: Writer,
  creatorId: number,
  { total, gross = null }: { total: number; gross?: number | null },
  now: string,
): void {
  // A creator without an earlier reading takes the new total, since a comparison with null isn't
  // true. A null gross falls back to the stored one.
  db.run(
    `UPDATE creators SET
       lifetime_revenue_cents = IIF(lifetime_synced_at > @now, lifetime_revenue_cents, @total),
       lifetime_gross_cents = IIF(lifetime_synced_at > @now, lifetime_gross_cents, COALESCE(@gross, lifetime_gross_cents)),
       lifetime_synced_at = @now, last_sync_at = @now, updated_at = @now
     WHERE id = @creatorId`,
    { creatorId, total, gross, now },
  );
}
