/*
 * Takes one creator through a turn: read the inbox, ask the service for a cycle, deliver the
 * orders it returns, and go round again while more is waiting and sending is still allowed. Each
 * step reports to the runtime statuses, and the turn's answer tells the caller whether the agent
 * works unattended there. The count of failed tries per draft is shared by all turns of one
 * checker, so the checker has to be created once and kept.
 */
import type { AgentCycleResult, AgentRuntime, OndiDeliveryAction } from '../../../shared/agent.ts';
import type { Clock } from '../../../shared/clock.ts';
import { readObject, textOr, type Service } from '../../shell/data/service.ts';
import type { Texts } from '../../shell/texts/texts.tsx';
import { type Deliveries, isAbsent, isRetryableOndiDeliveryFailure } from './deliveries.ts';
import { type SyncOndiOnce, syncGroupLimit } from './inbox-sync.ts';
import { type Activity, nextCheck, ondiCycleIntervalMs, type RuntimeStatuses } from './runtime-status.ts';

/**
 * The fifth failure is the last: failures 1 to 4 leave the draft for another try, while the fifth
 * is reported to the service as final.
 */
const mostTries = 5;
/** Other creators have their turn as well. */
const mostPasses = 20;
/** With less time left an order isn't begun: the next pass gives out a new one. */
const leastTimeMs = 5000;

/** `unattended`: the agent works on its own here. `failed`: the service didn't do the cycle. */
export type CheckOutcome = 'unattended' | 'attended' | 'failed';
export type CheckCreator = (creatorId: number, options: { readsInbox: boolean }) => Promise<CheckOutcome>;

interface CheckDeps {
  clock: Clock;
  service: Service;
  texts: () => Texts;
  statuses: RuntimeStatuses;
  syncOndiOnce: SyncOndiOnce;
  deliveries: Deliveries;
}

/** One creator's turn: read the inbox, let the service think, send what it hands back. */
export function createCreatorCheck(deps: CheckDeps): CheckCreator {
  const { clock, service, deliveries } = deps;
  const { updateOndiRuntimeStatus: update } = deps.statuses;
  // Failed tries by draft id. A draft is in here only between a passing failure and its
  // settlement, which the pass loop relies on to recognise a message that awaits another try.
  const tries = new Map<number, number>();
  const say: Texts['say'] = (english, swedish) => deps.texts().say(english, swedish);
  // The language is picked when the note is made, so a message already reported keeps the one it
  // was written in.
  const note = (level: Activity['level'], english: string, swedish: string): Activity => ({
    level,
    message: say(english, swedish),
  });

  return async (creatorId, { readsInbox }) => {
    // Stays true when the inbox isn't to be read, so the service is then told that sending is
    // fine.
    let isSynced = true;
    // Makes the first pass read the inbox whatever the clock says. Later passes read it again only
    // once a full interval has gone by, so a long queue doesn't work from an old reading.
    let readAt = -Infinity;
    let cycle;
    for (let pass = 1; ; pass++) {
      if (readsInbox && clock.steady() - readAt >= ondiCycleIntervalMs) {
        readAt = clock.steady();
        isSynced = await readInbox(creatorId);
      }
      // A failed reading doesn't end the turn: the cycle is still asked for, with `canSend` false.
      cycle = await askForCycle(creatorId, isSynced);
      if (cycle === 'failed') return cycle;
      // The rest of the round goes on as if nobody had asked for this creator.
      if (cycle === 'not used') return 'attended';
      const isDone = await deliverAll(creatorId, cycle.actions);
      // Where many wait, nobody waits for the next round, but for another try of the same message.
      const isTriedAgain = cycle.actions.some(({ draftId }) => tries.has(draftId));
      // Orders that ran out of time lead to another pass even without `hasMore`, so that the
      // service can give them out afresh. A draft awaiting another try ends the turn even if more
      // are waiting, which puts a pause before that try.
      if ((isDone && !cycle.hasMore) || isTriedAgain || pass === mostPasses) break;
      // Lets only `auto` go on, so in the other modes a turn has a single pass.
      if (!(await maySend(creatorId))) break;
    }
    // Reached only after a cycle that worked; the early returns above leave the phase that
    // `askForCycle` has set. A failed reading shows as degraded even when replies went out.
    update(creatorId, {
      phase: isSynced ? 'idle' : 'degraded',
      lastCycleCompletedAt: clock.now(),
      nextCheckAt: nextCheck(clock),
    });
    return cycle.mode !== 'approval' ? 'unattended' : 'attended';
  };

  async function readInbox(creatorId: number): Promise<boolean> {
    const answer = await deps.syncOndiOnce({ creatorId, force: false, groupLimit: syncGroupLimit });
    // Not a failed sync: `askForCycle` meets the same code and ends the turn, so no warning is
    // given here.
    if (answer.reason === 'ondi_creator_not_allowed') return true;
    // A count that is missing or not a number reads as 0.
    const count = (name: string) => Number(answer[name]) || 0;
    if (!answer.ok) {
      const reason = answer.reason || say('unknown error', 'okänt fel');
      console.warn(`[ondi] live sync unavailable for creator ${creatorId}: ${answer.reason || 'unknown'}`);
      update(
        creatorId,
        {
          phase: 'degraded',
          lastError: answer.reason || 'Fansly sync failed',
          sync: { ok: false, checkedAt: clock.now() },
        },
        note('warning', `Fansly sync failed: ${reason}`, `Fansly-synken misslyckades: ${reason}`),
      );
      return false;
    }
    const [rows, waiting] = [count('inboxRowsRead'), count('needsReply')];
    update(
      creatorId,
      {
        phase: 'evaluating',
        sync: {
          ok: true,
          checkedAt: textOr(answer.scannedAt, clock.now()),
          inboxRowsRead: rows,
          groupsChecked: count('groupsChecked'),
          imported: count('imported'),
          needsReply: waiting,
          durationMs: count('durationMs'),
        },
      },
      note(
        'info',
        `Checked ${rows} Fansly chats · ${waiting} waiting for a reply`,
        `Kontrollerade ${rows} Fansly-chattar · ${waiting} väntar på svar`,
      ),
    );
    return true;
  }

  async function askForCycle(
    creatorId: number,
    canSend: boolean,
  ): Promise<AgentCycleResult | 'failed' | 'not used'> {
    const response = await service.send('/api/agent/cycle', { method: 'POST', body: { creatorId, canSend } });
    const body = await readObject(response);
    // Comes before the check of the status, so the refusal is recognised whichever HTTP status it
    // arrives with, and isn't reported as a failure.
    if (body.code === 'ondi_creator_not_allowed') {
      update(creatorId, { phase: 'error', lastError: body.code });
      return 'not used';
    }
    if (!response.ok) {
      const text = textOr(body.error, `Ondi cycle HTTP ${response.status}`);
      update(
        creatorId,
        { phase: 'error', lastError: text },
        note('error', `Ondi could not process the queue: ${text}`, `Ondi kunde inte behandla kön: ${text}`),
      );
      return 'failed';
    }
    // An answer without a mode counts as `approval`, so the creator is then treated as attended.
    const { actions = [], diagnostics, generated = 0, mode = 'approval' } = body as Partial<AgentCycleResult>;
    const isResting = diagnostics?.engine.status === 'backoff';
    const restingOrIdle = isResting ? 'degraded' : 'idle';
    const waiting = diagnostics?.latestInbound ?? 0;
    update(
      creatorId,
      {
        phase: actions.length ? 'sending' : restingOrIdle,
        mode,
        diagnostics: { ...diagnostics, generated, dispatchedActions: actions.length },
      },
      actions.length
        ? note('info', `${actions.length} replies ready to send`, `${actions.length} svar redo att skickas`)
        : note(
            'info',
            `${waiting} chats need a reply · nothing sent in this check`,
            `${waiting} chattar behöver svar · inget skickades i denna kontroll`,
          ),
    );
    const held = heldBack(diagnostics);
    // The empty patch leaves the status fields alone and only adds a second, warning entry to the
    // activity.
    if (held) update(creatorId, {}, { level: 'warning', message: held });
    return { ...(body as unknown as AgentCycleResult), actions, mode };
  }

  // Joins the reasons that apply; counts of 0 and absent fields drop out. With 2 in review, 0
  // outside the window and the limit reached, it gives "2 in safety review · today's safety limit
  // has been reached". With none it gives '', which the caller takes as nothing to tell.
  function heldBack(diagnostics: Partial<AgentCycleResult['diagnostics']> = {}): string {
    const { manualReview, outsideReplyWindow, generationFailed, dailyLimitReached } = diagnostics;
    return [
      manualReview && say(`${manualReview} in safety review`, `${manualReview} i säkerhetsgranskning`),
      outsideReplyWindow &&
        say(
          `${outsideReplyWindow} outside the reply window`,
          `${outsideReplyWindow} utanför svarsintervallet`,
        ),
      generationFailed &&
        say(
          `${generationFailed} replies could not be generated`,
          `${generationFailed} svar kunde inte skapas`,
        ),
      dailyLimitReached && say("today's safety limit has been reached", 'dagens säkerhetsgräns är nådd'),
    ]
      .filter(Boolean)
      .join(' · ');
  }

  // Asks the service anew each time, since the mode, a pause or the quiet hours can change during
  // a turn. An error status or an answer without settings means no.
  async function maySend(creatorId: number): Promise<boolean> {
    const response = await service.send(`/api/agent/runtime?creatorId=${creatorId}`);
    const { settings, quietHoursActive } = (await readObject(response)) as Partial<AgentRuntime>;
    return response.ok && settings?.mode === 'auto' && !settings.paused && !quietHoursActive;
  }

  /** False when some are left whose time is up. */
  async function deliverAll(creatorId: number, orders: readonly OndiDeliveryAction[]): Promise<boolean> {
    for (const [index, order] of orders.entries()) {
      // With 4 seconds left before `sendBefore`, this order and those after it are left alone, and
      // false makes the loop ask for a new cycle.
      if (Date.parse(order.sendBefore) - clock.millis() < leastTimeMs) return false;
      // The earlier messages may have taken a minute, in which an operator can have said stop.
      if (index > 0 && !(await maySend(creatorId))) return true;
      // If an operator holds the draft, `take` answers undefined without running the work, and the
      // next order follows. True at the end therefore means that no order ran short of time, not
      // that each was sent.
      await deliveries.take(order.draftId, () => deliver(creatorId, order));
    }
    return true;
  }

  async function deliver(creatorId: number, order: OndiDeliveryAction): Promise<void> {
    const { draftId, fanId } = order;
    const isOffer = order.action === 'offer';
    const [kind, slag] = isOffer ? ['PPV', 'PPV'] : ['reply', 'svar'];
    update(
      creatorId,
      { phase: 'sending' },
      note('info', `Sending ${kind} to fan ${fanId}`, `Skickar ${slag} till fan ${fanId}`),
    );
    const delivery = await deliveries.send(order);
    // Settled before the question of a retry: the service is told at once, and without an entry in
    // `tries` the turn may go on to another pass.
    if (isAbsent(delivery)) {
      tries.delete(draftId);
      await deliveries.recordOndiDelivery(draftId, delivery).catch(() => undefined);
      return;
    }
    if (delivery !== 'sent' && isRetryableOndiDeliveryFailure(delivery.failed)) {
      // Counts this failure too: after four earlier ones it is 5, the test below fails, and the
      // draft goes on to the final report.
      const count = (tries.get(draftId) ?? 0) + 1;
      tries.set(draftId, count);
      if (count < mostTries) {
        // The draft stays ready in the service, which hands it back with a later cycle.
        update(
          creatorId,
          { phase: 'degraded', lastError: delivery.failed.reason || 'delivery_retry' },
          note(
            'warning',
            `Reply could not be confirmed and will be retried (${count}/${mostTries})`,
            `Svar kunde inte bekräftas och provas igen (${count}/${mostTries})`,
          ),
        );
        return;
      }
    }
    tries.delete(draftId);
    // A report that fails is swallowed. If the service then hands out a sent draft again,
    // `deliveries.send` still knows it as confirmed, answers 'sent' without sending, and the
    // report is made once more.
    await deliveries.recordOndiDelivery(draftId, delivery).catch(() => undefined);
    if (delivery === 'sent') {
      update(
        creatorId,
        { phase: 'idle', lastError: '', lastDeliveryAt: clock.now() },
        note(
          'info',
          `${isOffer ? 'PPV' : 'Reply'} was sent and verified`,
          `${isOffer ? 'PPV' : 'Svar'} skickades och verifierades`,
        ),
      );
      return;
    }
    const reason = delivery.failed.reason || say('unknown error', 'okänt fel');
    update(
      creatorId,
      { phase: 'error', lastError: delivery.failed.reason || 'delivery_failed', lastDeliveryAt: null },
      note('error', `Delivery stopped: ${reason}`, `Skickningen stoppades: ${reason}`),
    );
  }
}
