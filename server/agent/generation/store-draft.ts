/*
 * Writes one agent draft into ai_agent_drafts for an occasion in a chat. A decided model answer
 * comes in with its verdict and token usage, while the sold-out reply and the age question are
 * built here with fixed text and no model. All three paths go through the same replacement step
 * inside a database transaction, so looking up the earlier draft, removing it and inserting the
 * new one succeed or fail together. A draft that was already sent wins over the new one, and the
 * caller then gets that older row back.
 */
import type { AgentDraft } from '../../../shared/agent.ts';
import { holdReason } from '../../../shared/hold-reasons.ts';
import type { Clock } from '../../base/clock.ts';
import { toNumber, recordOf, type JsonObject } from '../../base/values.ts';
import type { Writer } from '../../store/database.ts';
import type { AiAgentDraftRow } from '../../store/rows.ts';
import { doubtsAbout, linesOf, riskSays } from '../drafts/doubts.ts';
import { openHold, takeOver } from '../drafts/open-hold.ts';
import { readMessages } from '../drafts/read-messages.ts';
import { standAside } from '../drafts/unproven.ts';
import { validationRecord } from '../offers/custom-mix-record.ts';
import { recordOndiGenerationSuccess } from '../runtime/runtime.ts';
import type { Decision } from './decide.ts';
import type { DraftContext } from './gather.ts';
import { existingDraft } from './occasion.ts';

type StoreDeps = { db: Writer; clock: Clock };
type NewDraft = Omit<Decision, 'offer' | 'verdict'> & Pick<AgentDraft, 'scriptId' | 'generationLatencyMs'>;

/**
 * Puts a draft in the place of the one that its occasion had before, with what its chat still needs a person for. When
 * that one was sent in the meantime, it stays, and `false` tells that nothing was stored.
 */
function replaceDraft(
  { db, clock }: StoreDeps,
  context: DraftContext,
  proposed: NewDraft,
): { row: AiAgentDraftRow; stored: boolean } {
  const { fan, occasion } = context;
  const existing = existingDraft(db, fan.id, occasion);
  // This comes before anything is written, since a sent draft records what the fan received.
  if (existing?.status === 'sent') return { row: existing, stored: false };
  // The open hold is looked up while the old row is still in the table. After the DELETE below,
  // openHold could no longer read that row.
  const draft = takeOver(proposed, openHold(db, fan.id));
  // A draft with an ordered_at keeps its row and is handed to standAside; one that was never
  // ordered is simply deleted.
  if (existing?.ordered_at) standAside(db, existing.id);
  else if (existing) db.run('DELETE FROM ai_agent_drafts WHERE id = ?', [existing.id]);
  // Keys after the spread override the draft's own. The script is dropped by the action as it
  // stands after takeOver, so a reply that an open hold turned into an escalation carries no
  // script either.
  const row = db.get<AiAgentDraftRow>(
    `INSERT INTO ai_agent_drafts (agency_id, creator_id, fan_id, body, intent, confidence, reason, source_message_id,
       action, script_id, requires_human_review, language, tone, risk_level, reason_code, model,
       voice_profile_version, generation_latency_ms, trigger_kind, trigger_event_id, trigger_offer_id, read_messages,
       held_for, created_at, updated_at)
     VALUES (@agencyId, @creatorId, @fanId, @body, @intent, @confidence, @reason, @sourceMessageId, @action, @scriptId,
       @requiresHumanReview, @language, @tone, @riskLevel, @reasonCode, @model, @version, @generationLatencyMs, @kind,
       @eventId, @offerId, @read, @heldFor, @now, @now)
     RETURNING *`,
    {
      ...draft,
      scriptId: draft.action === 'escalate' ? null : draft.scriptId,
      agencyId: context.agencyId,
      creatorId: context.creatorId,
      fanId: fan.id,
      version: context.profile.version,
      kind: occasion.kind,
      sourceMessageId: occasion.sourceMessageId,
      eventId: occasion.eventId,
      offerId: occasion.offerId,
      read: JSON.stringify(readMessages(occasion.messages)),
      now: clock.now(),
    },
  )!;
  return { row, stored: true };
}

/** Stores what was decided on the cloud's answer, with the log of the generation. */
export function storeGeneratedDraft(
  deps: StoreDeps,
  context: DraftContext,
  decision: Decision,
  answer: JsonObject,
): AiAgentDraftRow {
  const { db, clock } = deps;
  const { offer } = decision;
  // A clock set back during the generation would give a negative latency: started at 5000 and read
  // at 4200, it is stored as 0, not -800.
  const latencyMs = Math.max(0, clock.millis() - context.startedAt);
  return db.transaction(() => {
    // A custom mix is no row in scripts, so its id must not land in script_id; the draft then has
    // null there, as it has without an offer.
    const { row, stored } = replaceDraft(deps, context, {
      ...decision,
      scriptId: offer && !offer.isCustomMix ? offer.id : null,
      generationLatencyMs: latencyMs,
    });
    const usage = recordOf(answer.usage);
    // The log is written even when a sent draft kept its place, because the tokens were used all
    // the same. Its draft_id is then null, so the usage isn't credited to a draft that this answer
    // didn't produce.
    db.run(
      `INSERT INTO ai_generation_logs (agency_id, creator_id, fan_id, draft_id, request_id, model, input_tokens,
         output_tokens, latency_ms, classification_json, validation_json, status, created_at)
       VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, 'success', ?)`,
      [
        context.agencyId,
        context.creatorId,
        context.fan.id,
        stored ? row.id : null,
        context.requestId,
        decision.model,
        toNumber(usage.inputTokens),
        toNumber(usage.outputTokens),
        latencyMs,
        JSON.stringify(context.classification),
        validationRecord(decision.verdict, offer),
        clock.now(),
      ],
    );
    recordOndiGenerationSuccess(deps, context.creatorId, context.agencyId);
    return row;
  });
}

const soldOut = {
  en: "i don't have a new set ready rn bby but want me to tell you when i do? ❤️",
  sv: 'har inget nytt paket redo just nu hjärtat men vill du att ja säger till när ja har mer? ❤️',
};

/** After a purchase by a fan who has everything, the agent says so without asking the cloud. */
export function storeSoldOutReply(deps: StoreDeps, context: DraftContext): AiAgentDraftRow {
  const { language, tone, riskLevel } = context.classification;
  // Any language other than 'en' gets the Swedish text.
  const body = language === 'en' ? soldOut.en : soldOut.sv;
  // No model reads this chat, so our own doubts count all the more.
  const doubts = doubtsAbout({ ...context, messages: context.occasion.messages }, body);
  const heldFor = linesOf(riskSays(context.classification), ...doubts.map(({ says }) => says));
  // A cadence refusal turns the reply into 'wait', but a risk level other than 'low' escalates
  // whatever the cadence says. An empty heldFor is what leaves requiresHumanReview false.
  const mayWrite = context.cadence.refusal ? 'wait' : 'reply';
  return deps.db.transaction(
    () =>
      replaceDraft(deps, context, {
        body,
        intent: 'conversation',
        action: riskLevel === 'low' ? mayWrite : 'escalate',
        scriptId: null,
        confidence: 0.99,
        reason: linesOf(
          heldFor,
          'Every verified PPV package for this fan has already been purchased; keep the return invitation truthful.',
        ),
        heldFor,
        reasonCode: 'catalog_exhausted',
        language,
        tone,
        riskLevel,
        model: '',
        generationLatencyMs: Math.max(0, deps.clock.millis() - context.startedAt),
        requiresHumanReview: heldFor !== '',
      }).row,
  );
}

/** The chat speaks of an age under 18, though the fan hasn't told their own: a person looks first, no model does. */
export function storeAgeQuestion(deps: StoreDeps, context: DraftContext): AiAgentDraftRow {
  // The empty body leaves nothing to send by mistake. The same sentence serves as reason and as
  // heldFor, so the hold outlasts this draft when a later one takes it over.
  const { language, tone, riskLevel } = context.classification;
  const reason = holdReason('ageMentioned');
  return deps.db.transaction(
    () =>
      replaceDraft(deps, context, {
        body: '',
        intent: 'conversation',
        action: 'escalate',
        scriptId: null,
        confidence: 1,
        reason,
        heldFor: reason,
        reasonCode: 'age_mentioned',
        language,
        tone,
        riskLevel,
        model: '',
        generationLatencyMs: 0,
        requiresHumanReview: true,
      }).row,
  );
}
