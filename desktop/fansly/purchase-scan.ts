/**
 * Reads a stretch of a creator's chats for purchases, in the creator's page, and records what it finds: the purchases,
 * how far the history has been read, and the cloud's copy of it all.
 */
import { z } from 'zod';
import type { Clock } from '../../shared/clock.ts';
import type { PageOperationResult } from '../../shared/desktop-bridge.ts';
import { creatorIdFromWebContents } from '../browser-view-lifecycle.ts';
import type { Page } from '../platform/platform.ts';
import { failureOf, type ServiceClient } from '../service/client.ts';
import type { WindowChannels } from '../window/channels.ts';
import { flag, text, within } from '../window/fields.ts';
import type { FindFanslyPage } from './find-page.ts';
import type { DoPageWork } from './page-work.ts';
import { PurchaseRefused, type PersistRevenueLabPurchase } from './purchase-import.ts';

/**
 * The next batch waits for the slowest post of the last, so 20 purchases go out as 8, 8 and 4.
 */
const IMPORTS_AT_ONCE = 8;

const request = z.object({
  creatorId: text,
  force: flag,
  groupLimit: within(25, 200, 100),
  groupOffset: within(0, 20_000, 0),
});

/**
 * A missing or unusable number reads as 0, so it can't make the whole scan fail to parse.
 */
const count = z.number().catch(0);
const scanResult = z.object({
  groupsScanned: count,
  groupRowsFetched: count,
  groupOffset: count,
  nextGroupOffset: count,
  /** Chats that could not be read. */
  groupsFailed: count,
  /** Chats that Fansly will never show. */
  groupsRefused: count,
  hasMoreGroups: z.boolean().optional().catch(undefined),
  purchases: z.array(z.unknown()).catch([]),
  scannedAt: z.string().min(1).optional().catch(undefined),
});

interface ScanOptions {
  findFanslyPage: FindFanslyPage;
  doPageWork: DoPageWork;
  persistPurchase: PersistRevenueLabPurchase;
  service: Pick<ServiceClient, 'post'>;
  /** Asks for a background sync of all creators. */
  triggerBackgroundSync: (delayMs: number) => void;
  clock: Clock;
}

export function answerPurchaseScans(channels: WindowChannels, options: ScanOptions): void {
  const { findFanslyPage, doPageWork, persistPurchase, service, triggerBackgroundSync, clock } = options;

  channels.answer('fansly:revenue-lab-scan', request, async ({ creatorId, ...stretch }) => {
    // An empty id must stop here: with two empty texts `findFanslyPage` returns any creator's
    // page, and purchases would be read from the wrong chats.
    if (!/^\d+$/.test(creatorId)) return { ok: false, reason: 'invalid_creator' };
    const page = findFanslyPage('', creatorId);
    if (!page) return { ok: false, reason: 'fansly_session_unavailable' };
    // Of a scan that outlasts the wait, the page keeps the result for the next who asks.
    const result = await doPageWork(page, 'revenue-lab-scan', stretch);
    // A failed scan goes back unchanged and records nothing, so the stored progress stays where it
    // was.
    return result.ok === true ? record(page, result) : result;
  });

  // Turns whatever `store` throws, such as a failed post, into a result, so the window gets a
  // reason instead of a rejection.
  async function record(page: Page, result: PageOperationResult): Promise<PageOperationResult> {
    try {
      return await store(page, scanResult.parse(result));
    } catch (error) {
      const reason = (error as Error).message || 'revenue_lab_persistence_failed';
      return { ok: false, reason, savedToCloud: false };
    }
  }

  // The order matters: purchases first, then the progress that depends on how they fared, then the
  // cloud copy. A failure in either later step ends the work there but still reports `imported`,
  // as those purchases are already with the service.
  async function store(page: Page, scan: z.infer<typeof scanResult>): Promise<PageOperationResult> {
    const { imported, matched, unsaved, ...found } = await importAll(page, scan.purchases);
    const scannedAt = scan.scannedAt ?? clock.now();
    // What could not be read or recorded comes again with the next scan, or those purchases would be lost for good.
    const complete = scan.groupsFailed === 0 && unsaved === 0;
    // A stretch from offset 100 to 200 moves on to 200 when complete. One failed chat or one
    // unsaved purchase keeps it at 100, and the whole stretch is read again.
    const nextGroupOffset = complete ? scan.nextGroupOffset : scan.groupOffset;

    // `groupsScanned` is the position reached in the history, 200 in that example, and falls back
    // to the stretch's own count when the next offset is 0. The history is complete only on an
    // explicit `hasMoreGroups: false`; a missing flag doesn't end it.
    const progress = {
      creatorId: creatorIdFromWebContents(page),
      nextGroupOffset,
      groupsScanned: complete ? scan.nextGroupOffset || scan.groupsScanned : scan.groupOffset,
      historyComplete: complete && scan.hasMoreGroups === false,
      scannedAt,
    };
    const state = await service.post('/api/internal/revenue-lab/scan-state', progress, page.partition?.name);
    if (!state.ok) return { ok: false, reason: failureOf(state, 'scan state'), imported };

    // A stretch without purchases names no agency, so the answer to the progress report is the
    // second source.
    const agencyId = found.agencyId || Number(state.body.agencyId) || 0;
    // Without an agency the cloud step is skipped and the scan still succeeds, with `savedToCloud`
    // false.
    if (agencyId) {
      const save = await service.post('/api/cloud/sync', { agencyId, immediate: true });
      if (!save.ok) return { ok: false, reason: failureOf(save, 'cloud save'), imported };
    }
    triggerBackgroundSync(500);
    // An incomplete stretch reports `hasMoreGroups` as true even at the end of the history,
    // because it has to be read again.
    return {
      ok: true,
      groupsScanned: scan.groupsScanned,
      groupRowsFetched: scan.groupRowsFetched,
      groupsFailed: scan.groupsFailed,
      groupsRefused: scan.groupsRefused,
      groupOffset: scan.groupOffset,
      nextGroupOffset,
      hasMoreGroups: Boolean(scan.hasMoreGroups) || !complete,
      purchasesFound: scan.purchases.length,
      imported,
      matched,
      savedToCloud: agencyId > 0,
      scannedAt,
    };
  }

  async function importAll(page: Page, purchases: readonly unknown[]) {
    const totals = { imported: 0, matched: 0, unsaved: 0, agencyId: 0 };
    for (let start = 0; start < purchases.length; start += IMPORTS_AT_ONCE) {
      const batch = purchases.slice(start, start + IMPORTS_AT_ONCE);
      // `allSettled` lets each purchase of the batch be judged by itself; one rejection neither
      // hides the others nor stops the loop.
      const answers = await Promise.allSettled(batch.map((purchase) => persistPurchase(page, purchase)));
      for (const answer of answers) {
        if (answer.status === 'rejected') {
          // A refused purchase would be refused again each time, so counting it as unsaved would
          // hold the offset at this stretch forever. Other failures may pass, and do hold it.
          if (!(answer.reason instanceof PurchaseRefused)) totals.unsaved += 1;
          continue;
        }
        const { inserted, ppvAttribution, creator } = answer.value;
        if (inserted === true) totals.imported += 1;
        if (ppvAttribution) totals.matched += 1;
        // The first usable id stays; later answers can't change it.
        totals.agencyId ||= Number((creator as { agency_id?: number } | undefined)?.agency_id) || 0;
      }
    }
    return totals;
  }
}
