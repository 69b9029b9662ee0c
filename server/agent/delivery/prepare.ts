import type { Request, RequestHandler } from 'express';
import { signedIn } from '../../auth/context.ts';
import type { AccessScope } from '../../auth/scope.ts';
import { parseInstant } from '../../base/clock.ts';
import { ApiError, refuse } from '../../base/errors.ts';
import { recordOf, toNullableInt } from '../../base/values.ts';
import { clean, isOwn } from '../../creator-voice-engine/text.ts';
import type { AiAgentDraftRow, MessageRow } from '../../store/rows.ts';
import { requirePilot } from '../access.ts';
import { isAgeHold } from '../drafts/age-hold.ts';
import { findDraft } from '../drafts/drafts.ts';
import { newerMessageCode, newerMessageReason } from '../drafts/doubts.ts';
import { hasUnreadMessages } from '../drafts/read-messages.ts';
import { rejectDraft, rejectOndiDraftForPolicy } from '../drafts/policy.ts';
import { fanslyIdOf } from '../fans.ts';
import { agentSettingsRow } from '../settings/settings.ts';
import {
  type ActionDeps,
  ondiDeliveryPayload,
  orderToLook,
  requireFreeChat,
  type SendOrder,
  withDeadline,
} from './action.ts';

/** The draft of a request's path, when the member may work for its creator. */
export function requireDraft(
  { db, scope }: { db: ActionDeps['db']; scope: AccessScope },
  request: Request,
): AiAgentDraftRow {
  const auth = signedIn(request);
  const draft = findDraft(db, toNullableInt(request.params.id), auth.agency.id);
  if (!draft || !scope.canAccessCreator(auth, draft.creator_id)) refuse(404, 'Ondi draft not found');
  return draft;
}

const creatorOf = ({ agency_id: agencyId, creator_id: creatorId }: AiAgentDraftRow) => ({
  agencyId,
  creatorId,
});

const answered = 'This fan has an answer already. Nothing was sent.';

const isEdit = (draft: AiAgentDraftRow, body: string): boolean => body !== '' && body !== draft.body.trim();

/**
 * A person sends a draft, with their own changes. It must still answer the fan's newest message. A slow cloud has them
 * wait, or two people could send at once; without any the page's look at the chat has to do.
 */
export function createPrepareRoute(deps: ActionDeps & { scope: AccessScope }): RequestHandler {
  const { db, clock, workspaceSync } = deps;
  return async (request, response) => {
    let order: SendOrder | undefined;
    const note = () => {
      try {
        order = prepare(request);
      } catch (error) {
        // It was there a moment ago, before another computer's work came in.
        if (order && error instanceof ApiError && error.httpStatus === 404) {
          refuse(409, 'Another computer has just worked on this chat. Look at its reply before sending.');
        }
        throw error;
      }
      return order.takeBack;
    };
    const leftMs = leftWithoutClaim(request);
    if (leftMs > 0) note();
    const claimed =
      leftMs > 0 ? { leftMs } : await deps.claim(signedIn(request).agency.id, note, { evenAlone: true });
    const [action] = withDeadline([order!.action], deps.orders.sendBefore({ ...claimed }));
    response.json({ ok: true, action });
  };

  function prepare(request: Request): SendOrder {
    const draft = requireDraft(deps, request);
    const agencyId = draft.agency_id;
    if (draft.status === 'sent') refuse(409, answered);
    if (draft.status !== 'pending') refuse(404, 'Ondi draft not found');
    requirePilot(deps, draft.creator_id, agencyId);
    if (draft.action === 'wait' || draft.action === 'escalate' || isAgeHold(draft)) {
      refuse(409, 'Ondi leaves this conversation to a person. Answer it in Fansly.');
    }
    if (rejectOndiDraftForPolicy(deps, draft)) {
      workspaceSync.queueDesktopStateSync(agencyId);
      refuse(409, 'Ondi replaced this outdated PPV draft. Sync once to generate the corrected offer.');
    }
    const { sessionId } = signedIn(request);
    requireFreeChat(deps.orders, draft.fan_id, sessionId);
    if (!deps.leases.isLeftToPeople(creatorOf(draft), fanslyIdOf(db, draft.fan_id))) {
      refuse(409, 'Ondi is answering this fan from another computer just now. Try again in a minute.');
    }
    const body = clean(recordOf(request.body).body, 2000);
    // The fan may have the earlier wording already.
    if (draft.ordered_at && isEdit(draft, body)) return orderToLook(db, draft);
    const approved = withEdit(draft, body);
    const source = newestMessage(draft.fan_id);
    if (
      source?.id !== draft.source_message_id ||
      source.direction !== 'inbound' ||
      hasUnreadMessages(db, draft)
    ) {
      rejectDraft(deps, draft, newerMessageCode, newerMessageReason);
      workspaceSync.queueDesktopStateSync(agencyId);
      refuse(
        409,
        source && isOwn(source)
          ? answered
          : 'A newer Fansly message arrived. Ondi is preparing a fresh reply instead.',
      );
    }
    const { replyMaxAgeMinutes } = agentSettingsRow(deps, draft.creator_id, agencyId);
    const age = clock.millis() - parseInstant(source.created_at);
    if (!(age >= 0 && age <= replyMaxAgeMinutes * 60_000)) {
      refuse(409, "This conversation is outside Ondi's selected reply window. Sync again before sending.");
    }
    return ondiDeliveryPayload(deps, approved, sessionId);
  }

  /**
   * While this machine answers the creator's fans, its own people needn't ask the others. An offer is saved before it is
   * sent in any case, or its sale could find nothing.
   */
  function leftWithoutClaim(request: Request): number {
    const draft = requireDraft(deps, request);
    return draft.action === 'offer' ? 0 : deps.leases.leftMs(creatorOf(draft), fanslyIdOf(db, draft.fan_id));
  }

  /** An edit is the review that the draft may have waited for. */
  function withEdit(draft: AiAgentDraftRow, body: string): AiAgentDraftRow {
    if (!isEdit(draft, body)) return draft;
    const edited = db.get<AiAgentDraftRow>(
      `UPDATE ai_agent_drafts SET body = ?, requires_human_review = 0, reason_code = 'human_edited', updated_at = ?
       WHERE id = ? RETURNING *`,
      [body, clock.now(), draft.id],
    )!;
    workspaceSync.queueDesktopStateSync(draft.agency_id);
    return edited;
  }

  function newestMessage(fanId: number) {
    return db.get<MessageRow>(
      'SELECT * FROM messages WHERE fan_id = ? ORDER BY created_at DESC, id DESC LIMIT 1',
      [fanId],
    );
  }
}
