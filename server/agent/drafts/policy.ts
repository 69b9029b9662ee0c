import { type Clock, parseInstant } from '../../base/clock.ts';
import type { WorkspaceSync } from '../../base/ports.ts';
import { patternMatcher, termMatcher } from '../../creator-voice-engine/matcher.ts';
import type { Reader, Writer } from '../../store/database.ts';
import type { AiAgentDraftRow } from '../../store/rows.ts';
import { isAgeHold } from './age-hold.ts';

/** Drafts from before this instant were made under earlier rules. */
const ONDI_CURRENT_DRAFT_POLICY_STARTED_AT = '2026-08-27T11:00:00.000Z';

/** Texts for operators, which must never reach a fan. */
const setupTexts = termMatcher(
  ['verified creator age', 'creator age or location', 'public profile', 'reply manually', 'complete ondi'],
  'anywhere',
);
const tooManyMedia =
  /(?<!\d)(?:[3-9]|\d{2,})\s*x?\s*(?:videor|videos|video|mediafiler|mediafile|media|bilder|bilde|pics|pic)(?!\d)/;
const wholeCatalog = patternMatcher(
  [String.raw`maxar\s+allt`, String.raw`(?:alla|all)\s+(?:(?:mina|my)\s+)?videos?`],
  'word',
);

type PolicyDraft = Pick<AiAgentDraftRow, 'body' | 'reason_code' | 'action'> &
  Partial<Pick<AiAgentDraftRow, 'read_messages'>> & { created_at: string | null };

/** Why a draft may not be sent under today's rules, or an empty text. */
export function ondiDraftPolicyViolation(draft: PolicyDraft | null | undefined): string {
  if (!draft) return 'missing_draft';
  // A hold is no text to send, and nothing lifts it.
  if (isAgeHold(draft)) return '';
  if (setupTexts.test(draft.body)) return 'internal_setup_text_leak';
  const isOld = !(parseInstant(draft.created_at) >= parseInstant(ONDI_CURRENT_DRAFT_POLICY_STARTED_AT));
  if (isOld && draft.reason_code === 'identity_question') return 'outdated_safety_policy';
  // Earlier releases didn't note what a draft answers, and without that none is sent.
  if (draft.read_messages === '[]' && (draft.action === 'reply' || draft.action === 'offer'))
    return 'outdated_policy';
  if (draft.action !== 'offer') return '';
  if (isOld) return 'outdated_policy';
  const body = draft.body.toLocaleLowerCase('sv');
  if (tooManyMedia.test(body)) return 'ppv_claims_more_than_two_media';
  return wholeCatalog.test(body) ? 'ppv_overclaims_catalog' : '';
}

/** Sets a waiting draft aside when it breaks the rules; tells whether it did. */
export function rejectOndiDraftForPolicy(
  { db, clock }: { db: Writer; clock: Clock },
  draft: AiAgentDraftRow,
): boolean {
  const violation = ondiDraftPolicyViolation(draft);
  return violation !== '' && rejectDraft({ db, clock }, draft, violation);
}

/** Sets a waiting draft aside, so that its chat is drafted anew; tells whether it did. */
export function rejectDraft(
  { db, clock }: { db: Writer; clock: Clock },
  draft: AiAgentDraftRow,
  code: string,
  reason = 'Replaced after Ondi conversation and PPV policy update.',
): boolean {
  const { changes } = db.run(
    `UPDATE ai_agent_drafts SET status = 'rejected', requires_human_review = 1, reason_code = ?, reason = ?,
       updated_at = ?
     WHERE id = ? AND status = 'pending'`,
    [code, reason, clock.now(), draft.id],
  );
  return changes > 0;
}

/** Those made under earlier rules, and the recent ones: no reply window reaches further back than a day. */
const doubtfulDrafts = (db: Reader, clock: Clock, creatorId: number, agencyId: number) =>
  db.all<AiAgentDraftRow>(
    `SELECT * FROM ai_agent_drafts WHERE creator_id = @creatorId AND agency_id = @agencyId AND status = 'pending'
       AND (created_at < '${ONDI_CURRENT_DRAFT_POLICY_STARTED_AT}' OR created_at >= @recent)`,
    { creatorId, agencyId, recent: new Date(clock.millis() - 2 * 86_400_000).toISOString() },
  );

export function invalidateLegacyOndiDrafts(
  deps: { db: Writer; clock: Clock; workspaceSync: WorkspaceSync },
  creatorId: number,
  agencyId: number,
): void {
  const broken = doubtfulDrafts(deps.db, deps.clock, creatorId, agencyId).filter(ondiDraftPolicyViolation);
  if (!broken.length) return;
  deps.db.transaction(() => broken.forEach((draft) => rejectOndiDraftForPolicy(deps, draft)));
  deps.workspaceSync.queueDesktopStateSync(agencyId);
}
