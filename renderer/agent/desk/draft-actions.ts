/*
 * Turns an operator's decisions on drafts into service requests and changes of the desk's state.
 * An approval takes the longest path: the draft's id is claimed, the service prepares an action,
 * `deliveries` sends it, and after a verified delivery the fan leaves the queue and the outcome is
 * recorded. Ratings and draft requests go through `run` instead, so they are kept apart from the
 * `sending` list. Requests take time in which the operator goes on typing, so state is written
 * with updaters that look at what is there by then.
 */
import type { AgentDraft, OndiDeliveryAction, ReplyQueueItem } from '../../../shared/agent.ts';
import { messageOf } from '../../shell/data/service.ts';
import { isAbsent, isRetryableOndiDeliveryFailure } from '../runner/deliveries.ts';
import { removeFanFromOndiQueue } from './queue.ts';
import type { DeskCore, DeskDeps } from './core.ts';
import { typedOver, withoutReply } from './typed-replies.ts';

/** What an operator does with the agent's drafts. */
export function draftActions(
  { bridge, clock, deliveries }: DeskDeps,
  { get, set, say, run, ask, load, fetchWorkspace }: DeskCore,
) {
  // The outcome of `run` is handed back, because `dismiss` reloads the queue only when it is
  // truthy.
  const rate = (draft: AgentDraft, rating: 'up' | 'down', editedMessage = '') =>
    run(`feedback:${draft.id}`, 'Feedback could not be saved', async () => {
      await ask(
        `/api/agent/drafts/${draft.id}/feedback`,
        'POST',
        { rating, editedMessage },
        'Feedback could not be saved',
      );
      set({
        success:
          rating === 'up'
            ? say('Saved as a strong voice example.', 'Sparat som ett bra röstexempel.')
            : say('Thanks — Ondi will avoid that style.', 'Tack — Ondi undviker den stilen framåt.'),
      });
    });

  // Returns only after a verified delivery and throws otherwise; `approveAndSend` turns the throw
  // into the error on screen.
  async function send(draft: AgentDraft, body: string): Promise<void> {
    // Spaces at the ends don't make an edit: "Hi " over a draft "Hi" is sent as "Hi" and rated as
    // unedited after delivery.
    const isEdited = body.trim() !== draft.body.trim();
    if (isEdited) {
      const edited = { rating: 'up', editedMessage: body.trim() };
      await ask(
        `/api/agent/drafts/${draft.id}/feedback`,
        'POST',
        edited,
        'Feedback could not be saved',
      ).catch(
        // The rating teaches; the fan's answer doesn't wait for it.
        () => undefined,
      );
    }
    const prepare = () =>
      ask<{ action: OndiDeliveryAction }>(
        `/api/agent/drafts/${draft.id}/prepare`,
        'POST',
        { body: body.trim() },
        'Ondi could not prepare delivery',
      );
    // The service decides what may be done now. An action with `onlyLook` settles the fate of an
    // earlier message and doesn't carry this one, so the loop prepares anew until it gets an
    // action without it, or stops.
    let { action } = await prepare();
    let delivery = await deliveries.send(action);
    while (action.onlyLook) {
      // An earlier message may have arrived. Only when it surely hasn't, this one's turn comes.
      if (delivery === 'sent') {
        await deliveries.recordOndiDelivery(action.draftId, delivery);
        throw new Error(
          say(
            'An earlier reply has reached this fan after all. Nothing more was sent.',
            'Ett tidigare svar har nått kunden ändå. Inget mer skickades.',
          ),
        );
      }
      // Neither sent nor surely absent: the earlier message's fate is open, so nothing new is
      // prepared and the failure is reported below.
      if (!isAbsent(delivery)) break;
      await deliveries.recordOndiDelivery(action.draftId, delivery).catch(() => undefined);
      ({ action } = await prepare());
      delivery = await deliveries.send(action);
    }
    if (delivery !== 'sent') {
      // A retryable failure is thrown without being recorded here; an absent message or a final
      // failure is recorded first.
      if (isAbsent(delivery) || !isRetryableOndiDeliveryFailure(delivery.failed)) {
        // Nothing has left, and the draft's card says so.
        await deliveries.recordOndiDelivery(action.draftId, delivery).catch(() => undefined);
      }
      throw new Error(
        isAbsent(delivery)
          ? say(
              'The chat has gone on, so nothing was sent. Read it once more before you approve.',
              'Chatten har gått vidare, så inget skickades. Läs den en gång till innan du godkänner.',
            )
          : delivery.failed.reason || 'Fansly did not verify delivery',
      );
    }
    // The operator may have moved on during delivery. Another selected fan stays selected, and
    // typed text goes only if it still equals what was sent: after sending "Hello", a field that
    // now holds "Hello there" is kept.
    set((now) => ({
      ...removeFanFromOndiQueue(now, action.fanId, clock.millis()),
      selectedFanId: now.selectedFanId === action.fanId ? null : now.selectedFanId,
      typedReplies: withoutReply(now.typedReplies, action.fanId, body),
    }));
    await deliveries.recordOndiDelivery(draft.id, delivery);
    set({ success: say('Sent and verified by Fansly.', 'Skickat och verifierat av Fansly.') });
    if (!isEdited) {
      // Approval without changes counts as a good rating. It isn't awaited and its failure is
      // swallowed, as the message is already out.
      void ask(`/api/agent/drafts/${draft.id}/feedback`, 'POST', { rating: 'up' }, '').catch(() => undefined);
    }
  }

  return {
    requestDraft: (fanId: number, force = false) =>
      run(`draft:${fanId}`, 'Draft could not be generated', async () => {
        // Remembers the text that a forced rewrite is to replace. If the operator types on before
        // the new draft comes, the text no longer matches and `withoutReply` leaves it. Without
        // `force` typed text stays in any case.
        const replaced = force ? get().typedReplies[fanId]?.text : undefined;
        const { draft } = await ask<{ draft: AgentDraft }>(
          '/api/agent/drafts',
          'POST',
          { fanId, force },
          'Draft could not be generated',
        );
        set(({ queue, typedReplies }) => ({
          queue: queue.map((item) => (item.fanId === fanId ? { ...item, draft } : item)),
          typedReplies: replaced === undefined ? typedReplies : withoutReply(typedReplies, fanId, replaced),
          success: say('A new reply is ready for review.', 'Nytt svar är klart för din granskning.'),
        }));
      }),
    rate,
    /** The chat stays in front while it is written to, whatever comes into the queue. */
    typeReply: ({ fanId, draft }: Pick<ReplyQueueItem, 'fanId' | 'draft'>, text: string) =>
      set(({ typedReplies }) => ({
        typedReplies: { ...typedReplies, [fanId]: typedOver(draft, text) },
        selectedFanId: fanId,
      })),
    dropReply: (fanId: number) =>
      set(({ typedReplies }) => ({ typedReplies: withoutReply(typedReplies, fanId) })),
    /** Takes a chat that the agent must stay out of off the queue. */
    async dismiss(draft: AgentDraft) {
      if (await rate(draft, 'down')) await load();
    },
    async approveAndSend(draft: AgentDraft, body = draft.body) {
      if (!draft.id || !bridge.sendOndiAction) return;
      set({ error: '', success: '' });
      // The claim on the draft's id keeps a second click from sending the same reply twice, while
      // other drafts can go out alongside.
      const taken = deliveries.take(draft.id, async () => {
        set(({ sending }) => ({ sending: [...sending, draft.id] }));
        try {
          await send(draft, body);
          void load();
        } catch (error) {
          set({ error: messageOf(error, 'Fansly did not verify delivery') });
          // Another draft may stand in its place.
          await fetchWorkspace().catch(() => undefined);
        } finally {
          // Removes just this id, since others may have joined the list meanwhile.
          set(({ sending }) => ({ sending: sending.filter((id) => id !== draft.id) }));
        }
        // Also reached after a failed delivery, so a falsy result of `take` can mean that the work
        // wasn't started, and the message below doesn't cover the real error.
        return true;
      });
      if (!(await taken)) {
        set({ error: say('This reply is already being sent.', 'Svaret håller redan på att skickas.') });
      }
    },
  };
}
