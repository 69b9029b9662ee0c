/*
 * Turns what the desktop shell reports about a creator's money into booked events, fan totals and
 * withdrawals, and answers its questions about what is booked already. The handlers that read a
 * body first resolve its creator through readCreator and go on with the ids this gives back. Sales
 * and tips go through the intake, a fan's total through book, and removals through withdrawAll.
 * Reports and withdrawals queue a workspace sync themselves, while the three lookups only read.
 */
import type { Request, RequestHandler, Response } from 'express';
import { type Clock, parseInstant } from '../../base/clock.ts';
import { refuse } from '../../base/errors.ts';
import type { WorkspaceSync } from '../../base/ports.ts';
import {
  type JsonObject,
  parseJsonArray,
  recordOf,
  toNullableInt,
  toNumber,
  toText,
} from '../../base/values.ts';
import type { Book } from '../../store/booking.ts';
import type { Reader } from '../../store/database.ts';
import type { EventRow } from '../../store/rows.ts';
import { requireReportedCreator } from '../creators/creators-access.ts';
import { isKnownSpend, spendBooking } from '../fans/fan-spend.ts';
import type { EventIntake } from './events.ts';
import { readPayments, untoldCents } from './fan-ledger.ts';
import { knownBuyer } from './known-buyer.ts';
import { offeredFan } from './offered-fan.ts';
import { isKnownSale } from './purchases-twin.ts';
import { readToldTips } from './told-tips.ts';
import { unconfirmedSales, unprovenSales } from './unproven.ts';

/** Purchases and tips that the desktop shell has seen. Nobody else may report money. */
export function createPurchaseRoutes(deps: {
  db: Reader;
  clock: Clock;
  book: Book;
  intake: EventIntake;
  workspaceSync: WorkspaceSync;
}) {
  const { db, clock, intake } = deps;
  const readCreator = (body: JsonObject) => requireReportedCreator(db, body);

  return {
    report,
    reportToldTips,
    tellKnownSales,
    tellOfferedFan,
    listUnproven,
    withdraw,
    refuseFromWindow,
  } satisfies Record<string, RequestHandler>;

  function report(request: Request, response: Response): void {
    const body = recordOf(request.body);
    const { creatorId, agencyId } = readCreator(body);
    const fan = recordOf(body.fan);
    // The amount is tested for null, not for falsiness, so one that reads as 0 gets past this
    // check. What follows relies on refuse not returning.
    if (!toText(fan.platformFanId) || toNullableInt(body.amountCents) === null) {
      refuse(400, 'Verified fan identity and amount are required');
    }
    // The order matters: the body is spread first, so that the resolved creatorId and the fan from
    // knownBuyer replace whatever the body said, and a creator sent along is blanked.
    const result = intake.registerEvent(
      {
        ...body,
        creator: undefined,
        creatorId,
        fan: knownBuyer(db, creatorId, fan, body),
      },
      agencyId,
    );
    // The shell's call names no agency, so the save that follows every other change doesn't follow this one.
    deps.workspaceSync.queueDesktopStateSync(agencyId);
    response.json(result);
  }

  /** All that Fansly's ledger tells of a fan's tips, whether they are booked or not. */
  function reportToldTips(request: Request, response: Response): void {
    const body = recordOf(request.body);
    const { creatorId, agencyId } = readCreator(body);
    const fan = recordOf(body.fan);
    // Stricter than in report: an id like "handle:lark7" has letters and is refused here, "700100"
    // passes.
    if (!/^\d+$/.test(toText(fan.platformFanId))) refuse(400, 'Verified fan identity is required');
    const changes = intake.registerToldTips({ creatorId, fan, tips: readToldTips(body.tips) }, agencyId);
    const platformFanId = toText(fan.platformFanId);
    const spent = recordOf(body.spent);
    const until = parseInstant(toText(spent.until));
    // Missing where the ledger is longer than what was read of it.
    const payments = readPayments(body.payments);
    // Without a readable time nothing is withdrawn and no total is booked, but the tips registered
    // above stay.
    if (!Number.isNaN(until)) {
      // The empty list only fills the type. Both uses below ask for payments first, since an
      // unread ledger must not pass for one without payments.
      const ledger = { platformFanId, payments: payments ?? [], until: new Date(until).toISOString() };
      if (payments) withdrawAll(unconfirmedSales(db, creatorId, ledger), creatorId, agencyId);
      // This runs after the tips are registered and the unconfirmed sales withdrawn, so
      // untoldCents sees what those steps left. With 5000 reported and 1200 untold the total is
      // 6200. Where the cents are missing, NaN survives the addition and the booking below is
      // skipped.
      const spentCents = toNumber(spent.cents, NaN) + (payments ? untoldCents(db, creatorId, ledger) : 0);
      const told = { platformFanId, spentCents };
      if (!Number.isNaN(spentCents) && !isKnownSpend(db, creatorId, told))
        deps.book(spendBooking, creatorId, { ...told, until: ledger.until });
    }
    // Counts the told tips alone; withdrawAll queues a sync of its own.
    if (changes > 0) deps.workspaceSync.queueDesktopStateSync(agencyId);
    response.json({ ok: true, changes });
  }

  /** Which of the sales that Fansly lists are booked. */
  function tellKnownSales(request: Request, response: Response): void {
    const body = recordOf(request.body);
    const { creatorId } = readCreator(body);
    // Only the first 500 non-empty hashes are looked up. Of 600, the last 100 are missing from the
    // answer just as unbooked ones are, so longer lists have to be asked in parts.
    const hashes = parseJsonArray(body.hashes).map(toText).filter(Boolean).slice(0, 500);
    response.json({ known: hashes.filter((sourceHash) => isKnownSale(db, creatorId, sourceHash)) });
  }

  /** To whom it was sent, what Fansly lists as sold. */
  function tellOfferedFan(request: Request, response: Response): void {
    const body = recordOf(request.body);
    const sold = { copyId: toText(body.fanslyMediaId), groupId: toText(body.chatGroupId) };
    response.json({ fan: offeredFan(db, readCreator(body).creatorId, sold) });
  }

  /** What older builds have booked to a mere name, with the text that told of it. */
  function listUnproven(request: Request, response: Response): void {
    const { creatorId } = readCreator(recordOf(request.body));
    // Read once, so that all ages in the answer count from the same moment. Sending an age spares
    // the shell from comparing its clock with this one.
    const now = clock.millis();
    const sales = unprovenSales(db, creatorId, clock.now()).map((event) => ({
      sourceHash: event.source_hash,
      text: event.raw_text ?? '',
      amountCents: event.amount_cents,
      agoMs: now - parseInstant(event.created_at),
    }));
    response.json({ sales });
  }

  /** Fansly's ledger has nothing of these. */
  function withdraw(request: Request, response: Response): void {
    const body = recordOf(request.body);
    const { creatorId, agencyId } = readCreator(body);
    const hashes = parseJsonArray(body.hashes).map(toText);
    // The list is worked out afresh, and the hashes sent only choose from it. A hash of any other
    // sale is passed over, and the answer is still ok.
    const unproven = unprovenSales(db, creatorId, clock.now());
    withdrawAll(
      unproven.filter(({ source_hash: hash }) => hashes.includes(hash ?? '')),
      creatorId,
      agencyId,
    );
    response.json({ ok: true });
  }

  function withdrawAll(events: readonly EventRow[], creatorId: number, agencyId: number): void {
    // Nothing to withdraw means no sync either, so callers may pass an empty list.
    if (events.length === 0) return;
    intake.withdraw(
      creatorId,
      events.map(({ source_hash }) => source_hash!),
      agencyId,
    );
    deps.workspaceSync.queueDesktopStateSync(agencyId);
  }

  function refuseFromWindow(): void {
    refuse(403, "Economic events are accepted only from Dovra's verified platform pipeline.", {
      code: 'trusted_ingest_required',
    });
  }
}
