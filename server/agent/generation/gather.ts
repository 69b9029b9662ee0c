/*
 * Collects the database state and derived readings that one draft needs, in a single synchronous
 * pass. Style samples give the voice statistics, whose typical reply delay feeds the tempo; tempo,
 * offers and scripts then feed the cadence, which decides what may be offered. The steps therefore
 * can't be freely reordered. The resulting context is what the cloud request, the decision and the
 * storing work from, so they judge by the same readings.
 */
import { randomUUID } from 'node:crypto';
import type { AgentSettings, CreatorMessageExample, StoredVoiceProfile } from '../../../shared/agent.ts';
import type { Clock } from '../../base/clock.ts';
import {
  classifyConversation,
  type ConversationClassification,
} from '../../creator-voice-engine/classify.ts';
import type { PpvOfferRow } from '../../store/rows.ts';
import { ondiStyleSamples, type OndiStyleSample } from '../conversation/style-samples.ts';
import { ondiConversationTempo, type OndiConversationTempo } from '../conversation/tempo.ts';
import { ondiVoiceProfile, type OndiVoiceStatistics } from '../conversation/voice-statistics.ts';
import { ondiSalesCadence, type OndiSalesCadence } from '../offers/cadence.ts';
import { type OndiCatalogScript, ondiScripts } from '../offers/catalog.ts';
import { ondiCustomMixCandidate } from '../offers/custom-mix.ts';
import { unavailableOndiMediaKeys } from '../offers/media-keys.ts';
import { declinesOffers } from '../offers/refusals.ts';
import type { DraftTarget, Occasion } from './occasion.ts';
import { agentSettingsRow, type SettingsDeps } from '../settings/settings.ts';
import { creatorMessageExamples, creatorVoiceProfileRow } from '../voice/voice-store.ts';

/** Everything that a draft is written and judged by, read at one moment. */
export interface DraftContext extends DraftTarget {
  occasion: Occasion;
  requestId: string;
  /**
   * Taken once the cadence is settled, so the time spent on the readings before it isn't included.
   */
  startedAt: number;
  settings: AgentSettings;
  styleSamples: OndiStyleSample[];
  statistics: OndiVoiceStatistics;
  profile: StoredVoiceProfile;
  examples: CreatorMessageExample[];
  classification: ConversationClassification;
  tempo: OndiConversationTempo;
  cadence: OndiSalesCadence;
  recentOffers: RecentOfferRow[];
  /** What the fan may be offered now, the recommended entry first. */
  offerable: OndiCatalogScript[];
}

type RecentOfferRow = Pick<
  PpvOfferRow,
  | 'script_id'
  | 'script_title'
  | 'price_cents'
  | 'status'
  | 'purchase_amount_cents'
  | 'sent_at'
  | 'purchased_at'
  | 'created_at'
>;

export function gatherDraftContext(
  deps: SettingsDeps & { clock: Clock },
  target: DraftTarget,
  occasion: Occasion,
): DraftContext {
  const { db, clock } = deps;
  const { creatorId, agencyId, fan, trigger } = target;
  const { messages, source } = occasion;
  const samples = ondiStyleSamples(db, creatorId);
  const statistics = ondiVoiceProfile(db, creatorId, samples);
  const classification = classifyConversation(source.body, messages);
  const tempo = ondiConversationTempo(deps, {
    creatorId,
    fanId: fan.id,
    sourceMessageId: source.id,
    sourceBody: source.body,
    typicalReplyDelaySeconds: statistics.typicalReplyDelaySeconds,
    messages,
  });

  // The custom mix joins the catalog before the cadence runs, so that it can be recommended and
  // later found by its id. Blocked media keys go to both the mix and the cadence.
  const catalog = ondiScripts(db, agencyId, creatorId);
  const blockedMediaKeys = unavailableOndiMediaKeys(deps, creatorId, fan.id);
  const mix = ondiCustomMixCandidate(db, catalog, blockedMediaKeys, source.body);
  const scripts = mix ? [...catalog, mix] : catalog;
  // An offer not yet sent is placed by its creation time. julianday turns the timestamps into
  // numbers, so they compare as moments rather than as text, and the id settles ties.
  const recentOffers = db.all<RecentOfferRow>(
    `SELECT script_id, script_title, price_cents, status, purchase_amount_cents, sent_at, purchased_at, created_at
     FROM ppv_offers WHERE fan_id = ? AND creator_id = ?
     ORDER BY julianday(COALESCE(sent_at, created_at)) DESC, id DESC LIMIT 20`,
    [fan.id, creatorId],
  );
  // Reads the fan's whole inbound history, not just the occasion's newest 80 messages, so an older
  // refusal also reaches declinesOffers.
  const fanMessages = db.all<{ body: string }>(
    `SELECT body FROM messages WHERE fan_id = ? AND direction = 'inbound' ORDER BY created_at, id`,
    [fan.id],
  );
  // Just a purchase follow-up passes a purchase; a nudge leaves it undefined. A missing event id
  // becomes 0, and so does a negative amount.
  const cadence = ondiSalesCadence({
    messages,
    recentOffers,
    tempo,
    scripts,
    sourceBody: source.body,
    offersDeclined: declinesOffers(fanMessages.map(({ body }) => body)),
    purchaseTrigger:
      trigger?.kind === 'purchase_followup'
        ? {
            eventId: trigger.eventId ?? 0,
            amountCents: Math.max(0, trigger.amountCents),
            purchasedAt: trigger.createdAt,
            purchasedScriptId: trigger.scriptId,
          }
        : undefined,
    blockedMediaKeys,
    now: clock.millis(),
  });
  // The lookup for offerable keeps the cadence's order, which decideDraft relies on for its
  // fallback. It also asserts that each eligible id is in scripts, so the cadence must be given
  // that same list. The statistics come from all samples, while the context carries a selection of
  // at most 80.
  return {
    ...target,
    occasion,
    requestId: randomUUID(),
    startedAt: clock.millis(),
    settings: agentSettingsRow(deps, creatorId, agencyId),
    styleSamples: styleEvidence(samples),
    statistics,
    profile: creatorVoiceProfileRow(db, creatorId, agencyId, statistics),
    examples: creatorMessageExamples(db, creatorId, agencyId, classification, source.body, 12),
    classification,
    tempo,
    cadence,
    recentOffers,
    offerable: cadence.eligibleScriptIds.map((id) => scripts.find((script) => script.id === id)!),
  };
}

/** The operator's examples first, then what sold best, then the newest. */
function styleEvidence(samples: readonly OndiStyleSample[]): OndiStyleSample[] {
  // filter makes a new array, so sorting it leaves the order of samples intact for the last step.
  // Two purchases worth 1000 cents rank above one worth 9000, since revenue just breaks ties.
  const sold = samples
    .filter((sample) => sample.verifiedPurchasesAfter > 0)
    .sort(
      (a, b) =>
        b.verifiedPurchasesAfter - a.verifiedPurchasesAfter ||
        b.verifiedRevenueAfterCents - a.verifiedRevenueAfterCents,
    );
  const pinned = samples.filter(({ isPinnedExample }) => isPinnedExample);
  // The Set keeps the first place of a repeated sample. With 3 pinned and 30 other sold samples,
  // the first 23 places are fixed; the remaining 10 sold ones return in their ordinary order, if
  // the cut at 80 leaves room.
  return [...new Set([...pinned, ...sold.slice(0, 20), ...samples])].slice(0, 80);
}
