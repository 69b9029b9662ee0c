import { type DeliveryReport, notDelivered, type OndiDeliveryAction } from '../../../shared/agent.ts';
import type { DesktopBridge, PageOperationResult } from '../../../shared/desktop-bridge.ts';
import { act, type Service } from '../../shell/data/service.ts';

type Delivery = 'sent' | { failed: PageOperationResult };

export interface Deliveries {
  /**
   * Keeps a draft to whoever takes it first, the runner or the operator, until the work is done. Answers undefined
   * when somebody else has it.
   */
  take<Result>(draftId: number, work: () => Promise<Result>): Promise<Result | undefined>;
  /** Has the shell send the message. One that Fansly has confirmed is never sent again, only reported. */
  send(action: OndiDeliveryAction): Promise<Delivery>;
  /** Tells the service what became of a draft. */
  recordOndiDelivery(draftId: number, delivery: Delivery): Promise<unknown>;
}

export function createDeliveries(deps: { bridge: DesktopBridge; service: Service }): Deliveries {
  const { bridge, service } = deps;
  const taken = new Set<number>();
  /** A page sends one message at a time. By creator. */
  const turns = new Map<number, Promise<unknown>>();
  const confirmed = new Map<number, Pick<DeliveryReport, 'messageId' | 'sentAt' | 'attachmentIds'>>();

  return {
    async take(draftId, work) {
      if (taken.has(draftId)) return undefined;
      taken.add(draftId);
      try {
        return await work();
      } finally {
        taken.delete(draftId);
      }
    },

    async send(action) {
      const { draftId } = action;
      if (confirmed.has(draftId)) return 'sent';
      const { creatorId } = action;
      const turn = (turns.get(creatorId) ?? Promise.resolve()).then(() => bridge.sendOndiAction!(action));
      turns.set(
        creatorId,
        turn.catch(() => undefined),
      );
      const result = await turn;
      if (result.ok !== true) return { failed: result };
      confirmed.set(draftId, {
        messageId: typeof result.messageId === 'string' ? result.messageId : '',
        // By Fansly's time, which the service knows too. An earlier try may have arrived after all.
        sentAt: typeof result.sentAt === 'string' ? result.sentAt : '',
        ...attachmentsOf(result),
      });
      return 'sent';
    },

    recordOndiDelivery(draftId, delivery) {
      const report: DeliveryReport =
        delivery === 'sent'
          ? { ok: true, error: '', ...confirmed.get(draftId)! }
          : { ok: false, messageId: '', error: delivery.failed.reason ?? '' };
      return act(
        service,
        `/api/agent/drafts/${draftId}/delivery`,
        { method: 'POST', body: report },
        'Ondi delivery could not be recorded',
      );
    },
  };
}

function attachmentsOf({ delivery }: PageOperationResult): Pick<DeliveryReport, 'attachmentIds'> {
  const { attachmentIds } = (delivery ?? {}) as Pick<DeliveryReport, 'attachmentIds'>;
  return attachmentIds?.length ? { attachmentIds } : {};
}

const passing = [
  // Somebody is sending from the same page just now.
  'stage_busy',
  'ondi_send_timeout',
  'message_delivery_unverified',
  'fansly_session_not_authenticated',
  'fansly_session_unavailable',
  'network',
  'timeout',
  'rate_limited',
  'retry_after',
];

/** Whether the chat surely lacks the message. Once the service knows, it drafts what fits the chat now. */
export const isAbsent = (delivery: Delivery): boolean =>
  delivery !== 'sent' && delivery.failed.reason === notDelivered;

/** Whether the same message may well go out a little later. */
export function isRetryableOndiDeliveryFailure({
  reason: given,
  status: told,
}: PageOperationResult): boolean {
  const reason = (given ?? '').toLowerCase();
  const status = Number(told) || 0;
  if (reason === 'api_post_failed') return status === 0 || status === 429 || status >= 500;
  return reason === '' || passing.some((term) => reason.includes(term));
}
