/*
 * Runs a draft from request to stored row. Cheap exits come first: an age hold, a draft already
 * being written, or a stored one that still stands. Otherwise the context is gathered and either
 * answered by a fixed path or sent to the cloud, whose proposal passes through decideDraft before
 * it is stored. The map of running drafts lives in this process and is shared by every call to the
 * returned function.
 */
import type { Request } from 'express';
import type { Audit } from '../../auth/audit.ts';
import { signedIn } from '../../auth/context.ts';
import type { Clock } from '../../base/clock.ts';
import { refuse } from '../../base/errors.ts';
import type { WorkspaceSync } from '../../base/ports.ts';
import type { Writer } from '../../store/database.ts';
import type { AiAgentDraftRow } from '../../store/rows.ts';
import { holdIfMinor } from '../drafts/age-hold.ts';
import { invalidateLegacyOndiDrafts } from '../drafts/policy.ts';
import { recordOndiGenerationFailure } from '../runtime/failures.ts';
import type { SettingsDeps } from '../settings/settings.ts';
import type { AgentCloud } from './agent-cloud.ts';
import { decideDraft } from './decide.ts';
import { type DraftContext, gatherDraftContext } from './gather.ts';
import { type DraftTarget, existingDraft, findOccasion } from './occasion.ts';
import { draftRequest } from './request.ts';
import { storeAgeQuestion, storeGeneratedDraft, storeSoldOutReply } from './store-draft.ts';

export type GenerateOndiDraft = (
  request: Request,
  target: DraftTarget,
  options?: { force?: boolean },
) => Promise<AiAgentDraftRow>;

/** Writes drafts: gathers what is known, has the cloud propose, decides by our own rules and stores the result. */
export function createDraftGenerator(deps: {
  db: Writer;
  clock: Clock;
  settings: SettingsDeps['settings'];
  workspaceSync: WorkspaceSync;
  audit: Audit;
  agentCloud: AgentCloud;
}): GenerateOndiDraft {
  const { db } = deps;
  /** Whoever asks for a draft that is being written waits for that one. */
  const running = new Map<string, Promise<AiAgentDraftRow>>();

  return async (request, target, { force = false } = {}) => {
    const { creatorId, agencyId, fan } = target;
    invalidateLegacyOndiDrafts(deps, creatorId, agencyId);
    // Comes before findOccasion, so a pending hold is returned even when the chat needs no reply.
    const held = holdIfMinor(deps, fan, agencyId);
    if (held) {
      return held.status === 'pending'
        ? held
        : refuse(409, 'This fan has told an age under 18. Ondi does not write to them.');
    }
    const occasion = findOccasion(deps, target);
    // The position of each id matters: for fan 7, message 5 gives [7,5,null,null] and event 5
    // gives [7,null,5,null], so the two don't share a run.
    const key = JSON.stringify([fan.id, occasion.sourceMessageId, occasion.eventId, occasion.offerId]);
    const current = running.get(key);
    // Even a forced request joins a running draft. No await stands between this lookup and
    // running.set, so two calls can't both start one.
    if (current) return current;
    const existing = existingDraft(db, fan.id, occasion);
    // Force replaces a pending draft but not a sent one. A draft with another status doesn't stop
    // a new one.
    if (existing?.status === 'sent' || (existing?.status === 'pending' && !force)) return existing;

    const run = write(request, gatherDraftContext(deps, target, occasion));
    running.set(key, run);
    try {
      return await run;
    } finally {
      // Also runs after a failure, so a later request can try again; those already waiting share
      // the rejection.
      running.delete(key);
    }
  };

  async function write(request: Request, context: DraftContext): Promise<AiAgentDraftRow> {
    const { creatorId, agencyId, fan, occasion } = context;
    const finish = (row: AiAgentDraftRow, action: string, details: object) => {
      deps.workspaceSync.queueDesktopStateSync(agencyId);
      deps.audit(request, action, { creatorId, fanId: fan.id, ...details });
      return row;
    };
    // Age risk is handled before the cloud is asked, so such a chat isn't sent there.
    if (context.classification.ageRisk) {
      const row = storeAgeQuestion(deps, context);
      return finish(row, 'ondi.draft.generated', { action: row.action });
    }
    // With nothing left to sell after a purchase, a stored reply is enough and the cloud isn't
    // asked.
    if (occasion.kind === 'purchase_followup' && !context.offerable.length) {
      const row = storeSoldOutReply(deps, context);
      return finish(row, 'ondi.catalog.exhausted', { triggerEventId: occasion.eventId });
    }
    const answer = await ask(request, context);
    // The inbox may have been read while the cloud was thinking.
    const held = holdIfMinor(deps, fan, agencyId);
    // The cloud's answer is dropped here, before any decision is made or stored.
    if (held) return held;
    // The trigger must follow the spread: the context holds the whole commerce trigger or
    // undefined, whereas decideDraft compares the kind.
    const decision = decideDraft({
      ...context,
      answer,
      trigger: occasion.kind,
      messages: occasion.messages,
    });
    const row = storeGeneratedDraft(deps, context, decision, answer);
    return finish(row, 'ondi.draft.generated', { action: row.action });
  }

  // Building the request sits inside the try as well, so a failure there is recorded like one of
  // the cloud. The error is rethrown for the caller to answer.
  async function ask(request: Request, context: DraftContext) {
    try {
      return await deps.agentCloud.ask('draft', request, draftRequest(db, signedIn(request), context));
    } catch (error) {
      const { agencyId, creatorId, fan, requestId, startedAt, classification } = context;
      recordOndiGenerationFailure(deps, {
        agencyId,
        creatorId,
        fanId: fan.id,
        requestId,
        startedAt,
        classification,
        error,
      });
      deps.workspaceSync.queueDesktopStateSync(agencyId);
      throw error;
    }
  }
}
