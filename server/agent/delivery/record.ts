import type { Clock } from '../../base/clock.ts';
import type { Writer } from '../../store/database.ts';
import type { AiAgentDraftRow } from '../../store/rows.ts';
import { recordSentOffer } from '../../crm/sales/offers.ts';
import { ondiResolvedOffer, type OndiResolvedOffer } from '../offers/resolved-offer.ts';

/**
 * Marks a draft as sent and books what it offered, so that a purchase finds its offer. Answers nothing when the draft
 * had been marked before.
 */
export function recordDelivery(
  { db, clock }: { db: Writer; clock: Clock },
  draft: AiAgentDraftRow,
  sentAt: string,
  attachmentIds?: unknown,
): { offer: OndiResolvedOffer | null } | undefined {
  return db.transaction(() => {
    const { changes } = db.run(
      `UPDATE ai_agent_drafts SET status = 'sent', sent_at = ?, delivery_error = NULL, updated_at = ?
       WHERE id = ? AND status <> 'sent'`,
      [sentAt, clock.now(), draft.id],
    );
    if (!changes) return undefined;
    const offer = draft.action === 'offer' ? ondiResolvedOffer(db, draft, draft.agency_id) : null;
    if (offer) {
      recordSentOffer(
        db,
        {
          agencyId: draft.agency_id,
          creatorId: draft.creator_id,
          fanId: draft.fan_id,
          scriptId: offer.scriptId,
          scriptTitle: offer.title,
          body: draft.body,
          priceCents: offer.priceCents,
          currency: 'USD',
          media: offer.mediaItems,
          attachmentIds,
        },
        sentAt,
      );
    }
    return { offer };
  });
}
