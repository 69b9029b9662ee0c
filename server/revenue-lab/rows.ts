import type { RevenueLabScanProgress } from '../../shared/revenue-lab.ts';
import type { FrozenReader } from '../store/database.ts';
import { type Offer, readOffers } from './offers/rows.ts';
import { type Period, sinceStart } from './period.ts';
import { readSales, type RevenueLabSale } from './sales/rows.ts';

/** All that a report is made of. */
export interface PeriodRows {
  offers: Offer[];
  sales: RevenueLabSale[];
  /** Purchases of media that were reported, whether or not they belong to an offer. */
  purchaseEvents: number;
  scanProgress: RevenueLabScanProgress[];
}

const mediaPurchases = `'unlock', 'purchase', 'media_unlock', 'media', 'ppv', 'ppv_unlock', 'media_set', 'set_unlock',
  'media_sale'`;

/** Reads everything once, with pauses, so that others get their turn. */
export function* readPeriod(db: FrozenReader, period: Period): Generator<void, PeriodRows> {
  const { params } = period;
  const creatorIds = db
    .all<{ id: number }>(
      'SELECT id FROM creators WHERE agency_id = @agencyId AND (@creatorId IS NULL OR id = @creatorId) ORDER BY id',
      { agencyId: params.agencyId, creatorId: params.creatorId },
    )
    .map(({ id }) => id);
  let purchaseEvents = 0;
  for (const id of creatorIds) {
    purchaseEvents += db.value<number>(
      `SELECT COUNT(*) FROM events
       WHERE creator_id = @id AND amount_cents > 0 AND LOWER(type) IN (${mediaPurchases})
         AND ${sinceStart('created_at')}`,
      { id, from: params.from, fromDay: params.fromDay },
    )!;
    yield;
  }
  return {
    offers: yield* readOffers(db, period),
    sales: yield* readSales(db, period, creatorIds),
    purchaseEvents,
    scanProgress: db
      .all<RevenueLabScanProgress>(
        `SELECT creator_id AS creatorId, next_group_offset AS nextGroupOffset, groups_scanned AS groupsScanned,
                history_complete AS historyComplete, last_scanned_at AS lastScannedAt
         FROM revenue_lab_scans WHERE creator_id IN (SELECT value FROM json_each(?)) ORDER BY creator_id`,
        [JSON.stringify(creatorIds)],
      )
      .map((scan) => ({ ...scan, historyComplete: Boolean(scan.historyComplete) })),
  };
}
