/*
 * Records what a person thinks of a draft and lets it take effect at once. The draft's row says
 * whom it concerns, and the request adds the rating, a remark and perhaps a better text. A good or
 * rewritten draft becomes an example of the voice, and a bad one is held for a person. All of this
 * is one transaction; the sync, the audit entry and the answer follow only when it has succeeded.
 */
import type { RequestHandler } from 'express';
import { holdReason } from '../../../shared/hold-reasons.ts';
import type { Audit } from '../../auth/audit.ts';
import type { AccessScope } from '../../auth/scope.ts';
import type { Clock } from '../../base/clock.ts';
import type { WorkspaceSync } from '../../base/ports.ts';
import { recordOf, toNumber, toText } from '../../base/values.ts';
import { classifyConversation } from '../../creator-voice-engine/classify.ts';
import type { Writer } from '../../store/database.ts';
import { requireDraft } from '../delivery/prepare.ts';
import { isAgeHold } from '../drafts/age-hold.ts';
import { linesOf } from '../drafts/doubts.ts';
import { addExample } from './voice-store.ts';

/** A person rates a draft. Good ones and rewritten ones become examples of the voice. */
export function createFeedbackRoute(deps: {
  db: Writer;
  clock: Clock;
  scope: AccessScope;
  audit: Audit;
  workspaceSync: WorkspaceSync;
}): RequestHandler {
  const { db, clock } = deps;
  return (request, response) => {
    const draft = requireDraft(deps, request);
    // Agency, creator and fan come from the draft's row, not from the request body, so feedback
    // can't be filed under another creator.
    const { id: draftId, agency_id: agencyId, creator_id: creatorId } = draft;
    const body = recordOf(request.body);
    const rating = readRating(body.rating);
    const editedMessage = toText(body.editedMessage).trim().slice(0, 2000);
    // Sending the draft's own text back isn't a rewrite. The audit entry below still calls it
    // edited, since it only asks whether a text came along.
    const isRewritten = editedMessage !== '' && editedMessage !== draft.body.trim();

    const feedbackId = db.transaction(() => {
      const { id } = db.run(
        `INSERT INTO ai_message_feedback (agency_id, creator_id, fan_id, draft_id, rating, feedback_text,
           original_message, edited_message, created_at)
         VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)`,
        [
          agencyId,
          creatorId,
          draft.fan_id,
          draftId,
          rating,
          toText(body.feedback).trim().slice(0, 1000),
          draft.body,
          editedMessage,
          clock.now(),
        ],
      );
      if (isAgeHold(draft)) {
        // Nothing to learn from, but this is how a person takes the chat off the queue.
        if (rating < 0) db.run(`UPDATE ai_agent_drafts SET status = 'rejected' WHERE id = ?`, [draftId]);
      } else if (isRewritten || (rating > 0 && draft.body)) {
        // A draft without a source message, or whose message is gone, gets an empty fan message.
        const fanMessage =
          db.value<string>('SELECT body FROM messages WHERE id = ?', [draft.source_message_id]) ?? '';
        // The person's text wins whatever the rating, so a thumbs-down with a better text still
        // teaches that text, with quality 100. A draft approved as it stood gets 92.
        addExample(deps, creatorId, agencyId, {
          creatorMessage: isRewritten ? editedMessage : draft.body,
          fanMessage,
          classification: classifyConversation(fanMessage),
          source: isRewritten ? 'edited_ai' : 'approved_ai',
          quality: isRewritten ? 100 : 92,
        });
      }
      // A draft that already waits for a person keeps the reason it has. An age hold rejected just
      // above is no longer pending, so it is passed over too.
      if (rating < 0) {
        // It no longer goes out by itself.
        db.run(
          `UPDATE ai_agent_drafts SET requires_human_review = 1, reason_code = 'poor_reply', reason = ?, updated_at = ?
           WHERE id = ? AND status = 'pending' AND requires_human_review = 0`,
          [linesOf(holdReason('poorReply'), draft.reason), clock.now(), draftId],
        );
      }
      return id;
    });
    deps.workspaceSync.queueDesktopStateSync(agencyId, { immediate: true });
    const details = { creatorId, draftId, rating, edited: editedMessage !== '' };
    deps.audit(request, 'ondi.feedback.recorded', details);
    response.json({ ok: true, feedbackId });
  };
}

/**
 * Numbers count by their sign alone: 5 gives 1 and -3 gives -1. A 0 is stored as neutral and
 * teaches nothing unless the draft was rewritten.
 */
function readRating(value: unknown): -1 | 0 | 1 {
  if (value === 'up') return 1;
  if (value === 'down') return -1;
  return Math.sign(toNumber(value)) as -1 | 0 | 1;
}
