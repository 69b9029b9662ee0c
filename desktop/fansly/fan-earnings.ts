/** What a fan has paid a creator, read in the creator's page. Purchases and tips that Fansly proves are recorded on the way. */
import { z } from 'zod';
import type { Clock } from '../../shared/clock.ts';
import type { PageOperationResult } from '../../shared/desktop-bridge.ts';
import { isFanslyPartition } from '../../shared/fansly/partitions.ts';
import type { Page } from '../platform/platform.ts';
import type { WindowChannels } from '../window/channels.ts';
import { flag, text } from '../window/fields.ts';
import type { FindFanslyPage } from './find-page.ts';
import { pageWork, type DoPageWork } from './page-work.ts';
import type { PersistRevenueLabPurchase, ReportLedgerTips } from './purchase-import.ts';

/**
 * Caps one answer's posts, which all start together. Of 130 proven purchases the first 100 are
 * posted and the other 30 are left out of this run.
 */
const MAX_IMPORTS = 100;
/**
 * The limit is applied twice: `doPageWork` measures the page's answer against it, and the handler
 * below measures the answer and the imports together.
 */
const { timeoutMs, lost } = pageWork['fan-earnings'];

const request = z.object({
  creatorId: text,
  partition: text,
  platformFanId: text,
  handle: text,
  displayName: text,
  avatarUrl: text,
  force: flag,
});

/**
 * Rows with `aggregated` true fail here, and the tips report accepts no others, so no row is
 * booked both ways. The loose object keeps the id, media and texts that `persistPurchase` reads.
 */
const provenPurchase = z.looseObject({
  verified: z.literal(true),
  aggregated: z.unknown().refine((aggregated) => aggregated !== true),
  amountCents: z.number().positive(),
});

const ledgerTotals = z.object({ totalCents: z.number() });

/** Records what Fansly proves of a fan's purchases and tips. */
export type ImportFanBooks = (page: Page, books: PageOperationResult) => Promise<void>;

export const createImportFanBooks =
  (persistPurchase: PersistRevenueLabPurchase, reportLedgerTips: ReportLedgerTips): ImportFanBooks =>
  async (page, { ok, fan, purchases, payments, totals, partial, until }) => {
    // An empty list passes, since a fan without purchases may still have a known total to report.
    if (!ok || !(fan as { platformFanId?: string } | null)?.platformFanId || !Array.isArray(purchases))
      return;
    // A row that fails the shape yields an empty array, which `flatMap` drops.
    const proven = purchases.flatMap((purchase) => provenPurchase.safeParse(purchase).data ?? []);
    await Promise.allSettled(
      proven.slice(0, MAX_IMPORTS).map((purchase) => persistPurchase(page, { ...purchase, fan })),
    );
    // After the purchases: what is known to be one can't be a tip.
    // All of it, subscriptions too.
    const paid = ledgerTotals.safeParse(totals).data;
    // Only an explicit `partial: false` makes the total count. With `totalCents` 12500 it gives
    // 12500 cents up to `until`; with `partial` missing, `spent` stays undefined.
    const spent = paid && partial === false ? { cents: paid.totalCents, until } : undefined;
    // The full list goes along, not just the capped one. A failure is swallowed, as those of the
    // purchases are, so the window still gets the figures.
    await reportLedgerTips(page, { fan, purchases, payments, spent }).catch(() => undefined);
  };

interface EarningsOptions {
  findFanslyPage: FindFanslyPage;
  doPageWork: DoPageWork;
  importFanBooks: ImportFanBooks;
  clock: Clock;
}

export function answerFanEarnings(channels: WindowChannels, options: EarningsOptions): void {
  const { findFanslyPage, doPageWork, importFanBooks, clock } = options;

  channels.answer('fansly:fan-earnings', request, async ({ creatorId, partition, ...fan }) => {
    // Both names must hold, because `findFanslyPage` ignores one that it can't use and would then
    // search more widely.
    const valid = /^\d+$/.test(creatorId) && /^\d{8,30}$/.test(fan.platformFanId);
    if (!valid || !isFanslyPartition(partition)) return { ok: false, reason: 'invalid_fan_earnings_request' };
    const page = findFanslyPage(partition, creatorId);
    if (!page) return { ok: false, reason: 'fansly_session_unavailable' };

    // The time holds for the imports as well. Those that are late still finish.
    return new Promise<PageOperationResult>((resolve, reject) => {
      // Whichever settles the promise first wins. If the page answers after 30 s and the imports
      // need 8 s more, the window hears of the timeout at 35 s and the imports end at 38 s.
      const timer = clock.after(timeoutMs, () => resolve({ ok: false, reason: lost }));
      doPageWork(page, 'fan-earnings', {
        platformFanId: fan.platformFanId,
        handle: fan.handle.slice(0, 100),
        displayName: fan.displayName.slice(0, 120),
        avatarUrl: /^https:\/\//i.test(fan.avatarUrl) ? fan.avatarUrl : '',
        force: fan.force,
      })
        .then(async (result) => {
          await importFanBooks(page, result);
          resolve(result);
        })
        .catch(reject)
        .finally(() => timer.cancel());
    });
  });
}
