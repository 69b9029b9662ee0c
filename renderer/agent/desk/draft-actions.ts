import type { AgentDraft, OndiDeliveryAction } from '../../../shared/agent.ts';
import { isAbsent, isRetryableOndiDeliveryFailure } from '../runner/deliveries.ts';
import { removeFanFromOndiQueue } from './queue.ts';
import type { DeskCore, DeskDeps } from './core.ts';

/** What an operator does with the agent's drafts. */
export function draftActions(
  { bridge, clock, deliveries }: DeskDeps,
  { set, say, run, ask, load, fetchWorkspace }: DeskCore,
) {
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

  async function send(draft: AgentDraft, body: string): Promise<void> {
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
      if (!isAbsent(delivery)) break;
      await deliveries.recordOndiDelivery(action.draftId, delivery).catch(() => undefined);
      ({ action } = await prepare());
      delivery = await deliveries.send(action);
    }
    if (delivery !== 'sent') {
      if (isAbsent(delivery) || !isRetryableOndiDeliveryFailure(delivery.failed)) {
        // Nothing has left, and the draft's card says so.
        await deliveries.recordOndiDelivery(action.draftId, delivery).catch(() => undefined);
      }
      throw new Error(
        isAbsent(delivery)
          ? 'A newer Fansly message arrived. Ondi is preparing a fresh reply instead.'
          : delivery.failed.reason || 'Fansly did not verify delivery',
      );
    }
    set((now) => ({
      ...removeFanFromOndiQueue(now, action.fanId, clock.millis()),
      selectedFanId: now.selectedFanId === action.fanId ? null : now.selectedFanId,
    }));
    await deliveries.recordOndiDelivery(draft.id, delivery);
    set({ success: say('Sent and verified by Fansly.', 'Skickat och verifierat av Fansly.') });
    if (!isEdited) {
      void ask(`/api/agent/drafts/${draft.id}/feedback`, 'POST', { rating: 'up' }, '').catch(() => undefined);
    }
  }

  return {
    requestDraft: (fanId: number, force = false) =>
      run(`draft:${fanId}`, 'Draft could not be generated', async () => {
        const { draft } = await ask<{ draft: AgentDraft }>(
          '/api/agent/drafts',
          'POST',
          { fanId, force },
          'Draft could not be generated',
        );
        set(({ queue }) => ({
          queue: queue.map((item) => (item.fanId === fanId ? { ...item, draft } : item)),
          success: say('A new reply is ready for review.', 'Nytt svar är klart för din granskning.'),
        }));
      }),
    rate,
    editDraft: (draftId: number, body: string) =>
      set(({ draftEdits }) => ({ draftEdits: { ...draftEdits, [draftId]: body } })),
    /** Takes a chat that the agent must stay out of off the queue. */
    async dismiss(draft: AgentDraft) {
      if (await rate(draft, 'down')) await load();
    },
    async approveAndSend(draft: AgentDraft, body = draft.body) {
      if (!draft.id || !bridge.sendOndiAction) return;
      const isSent = await run(`send:${draft.id}`, 'Fansly did not verify delivery', async () => {
        const taken = await deliveries.take(draft.id, async () => {
          await send(draft, body);
          return true;
        });
        if (!taken) {
          throw new Error(say('This reply is already being sent.', 'Svaret håller redan på att skickas.'));
        }
        void load();
      });
      // Another draft may stand in its place.
      if (!isSent) await fetchWorkspace().catch(() => undefined);
    },
  };
}
