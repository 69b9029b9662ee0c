/*
 * Collects the raw material of a report from the database, creator by creator, into one PeriodRows
 * object. The generator hands control back between reads, so a caller can do other work in
 * between, and returns the object only at the end. Offers and sales are sorted after all creators
 * are read, because each creator adds its own run of rows.
 */
import type { RevenueLabScanProgress } from '../../shared/revenue-lab.ts';
import type { Scope } from '../auth/scope.ts';
import { toNullableInt } from '../base/values.ts';
import type { Reader } from '../store/database.ts';
import { type Offer, readOffers } from './offers/rows.ts';
import { type CreatorPeriod, creatorPeriod, sinceStart } from './period.ts';
import { readSales, type RevenueLabSale } from './sales/rows.ts';

/** All that a report is made of, the newest first. */
export interface PeriodRows {
  offers: Offer[];
  sales: RevenueLabSale[];
  /** Purchases of media that were reported, whether or not they belong to an offer. */
  purchaseEvents: number;
  scanProgress: RevenueLabScanProgress[];
}

/** Reads everything once, with a pause after each creator. Paused ones count too: what they sold is as true. */
export function* readPeriod(
  db: Reader,
  agencyId: number,
  scope: Scope,
  start: number,
): Generator<void, PeriodRows> {
  // A null creatorId selects all creators of the agency. The agency condition holds in both cases,
  // so the id of another agency's creator finds nothing.
  const creators = db.all<{ id: number }>(
    'SELECT id FROM creators WHERE agency_id = @agencyId AND (@creatorId IS NULL OR id = @creatorId) ORDER BY id',
    { agencyId, creatorId: toNullableInt(scope) },
  );
  const rows: PeriodRows = { offers: [], sales: [], purchaseEvents: 0, scanProgress: [] };
  for (const { id } of creators) {
    const period = creatorPeriod(db, id, start);
    // Pushed one by one, since spreading a very long list into push can exceed the engine's limit
    // on arguments.
    for (const offer of readOffers(period)) rows.offers.push(offer);
    yield;
    for (const sale of readSales(period)) rows.sales.push(sale);
    yield;
    rows.purchaseEvents += countPurchaseEvents(period);
    rows.scanProgress.push(...readScanProgress(db, id));
  }
  // Later analyses take the first row of a group as its newest, so this order must hold across
  // creators.
  rows.offers.sort(newestFirst);
  yield;
  rows.sales.sort(newestFirst);
  return rows;
}

/**
 * Rows of the same moment are ordered by the higher id, which keeps the order the same between
 * runs.
 */
const newestFirst = (a: { at: number; id: number }, b: { at: number; id: number }) =>
  b.at - a.at || b.id - a.id;

/**
 * COUNT gives one row even when nothing matches, so the first row is there. Events without a
 * positive amount are left out.
 */
const countPurchaseEvents = (period: CreatorPeriod): number =>
  period.all<{ count: number }>(
    `SELECT COUNT(*) AS count FROM events
     WHERE creator_id = @creatorId AND amount_cents > 0 AND ${sinceStart('created_at')}
       AND LOWER(type) IN ('unlock', 'purchase', 'media_unlock', 'media', 'ppv', 'ppv_unlock', 'media_set', 'set_unlock',
                           'media_sale')`,
  )[0]!.count;

/**
 * The flag is stored as a number and becomes a boolean here. A creator that was never scanned adds
 * no entry.
 */
const readScanProgress = (db: Reader, creatorId: number): RevenueLabScanProgress[] =>
  db
    .all<RevenueLabScanProgress>(
      `SELECT creator_id AS creatorId, next_group_offset AS nextGroupOffset, groups_scanned AS groupsScanned,
              history_complete AS historyComplete, last_scanned_at AS lastScannedAt
       FROM revenue_lab_scans WHERE creator_id = ?`,
      [creatorId],
    )
    .map((scan) => ({ ...scan, historyComplete: Boolean(scan.historyComplete) }));
