import type { RequestHandler } from 'express';
import { notDelivered } from '../../../shared/agent.ts';
import type { Audit } from '../../auth/audit.ts';
import { signedIn } from '../../auth/context.ts';
import type { AccessScope } from '../../auth/scope.ts';
import { parseInstant, readInstant } from '../../base/clock.ts';
import { refuse } from '../../base/errors.ts';
import { recordOf, toText } from '../../base/values.ts';
import type { AiAgentDraftRow } from '../../store/rows.ts';
import { requirePilot } from '../access.ts';
import { noteAbsence } from '../drafts/unproven.ts';
import { findDraft, formatAgentDraft } from '../drafts/drafts.ts';
import type { ActionDeps } from './action.ts';
import { requireDraft } from './prepare.ts';
import { recordDelivery } from './record.ts';

/** The window tells what became of a send order. */
export function createDeliveryRoute(deps: ActionDeps & { scope: AccessScope; audit: Audit }): RequestHandler {
  const { db, clock } = deps;
  return (request, response) => {
    const draft = requireDraft(deps, request);
    requirePilot(deps, draft.creator_id, draft.agency_id);
    const stored = () => formatAgentDraft(findDraft(db, draft.id, draft.agency_id)!);
    if (draft.status === 'sent') {
      response.json({ ok: true, alreadyRecorded: true, draft: stored() });
      return;
    }
    const report = recordOf(request.body);
    if (report.ok !== true) {
      // A late word on an order that somebody else has got since.
      if (deps.orders.isHeldByOther(draft, signedIn(request).sessionId)) {
        refuse(409, 'Fansly did not verify delivery');
      }
      if (report.error === notDelivered) {
        noteAbsence(db, draft.id);
        refuse(409, 'Fansly did not verify delivery');
      }
      db.run(
        `UPDATE ai_agent_drafts SET status = 'pending', requires_human_review = 1, delivery_error = ?, updated_at = ?
         WHERE id = ?`,
        [(toText(report.error) || 'Fansly delivery failed').slice(0, 500), clock.now(), draft.id],
      );
      response.status(409).json({ ok: false, error: 'Fansly did not verify delivery' });
      return;
    }
    const customMix = db.transaction(() => {
      const sentAt = sendTime(draft, report.sentAt);
      db.run(
        `INSERT INTO messages (creator_id, fan_id, direction, body, created_at, source_hash)
         VALUES (?, ?, 'outbound', ?, ?, ?) ON CONFLICT (creator_id, fan_id, source_hash) DO NOTHING`,
        [
          draft.creator_id,
          draft.fan_id,
          draft.body,
          sentAt,
          `ondi:${draft.id}:${toText(report.messageId) || 'verified'}`,
        ],
      );
      return recordDelivery(deps, draft, sentAt, report.attachmentIds)?.offer?.isCustomMix ?? false;
    });
    deps.workspaceSync.queueDesktopStateSync(draft.agency_id);
    const { creator_id: creatorId, fan_id: fanId, id: draftId, action } = draft;
    deps.audit(request, 'ondi.message.sent', { creatorId, fanId, draftId, action, customMix });
    response.json({ ok: true, draft: stored() });
  };

  /** When the message went out: never in the future, nor before what it answers, whatever the clocks say. */
  function sendTime(draft: AiAgentDraftRow, told: unknown): string {
    const asked = db.value<string>('SELECT created_at FROM messages WHERE id = ?', [draft.source_message_id]);
    const sent = Math.min(clock.millis(), parseInstant(readInstant(told, clock.now())));
    return new Date(Math.max(sent, parseInstant(asked) || 0)).toISOString();
  }
}
