/*
 * Gathers what the agent's screen shows of a creator: settings, voice, reply queue, readiness and
 * a few counts. The settings come first because their `replyMaxAgeMinutes` sets how far back the
 * queue looks, and the metrics are then counted from that finished queue. The queue joins two
 * lists, fans held for their age and chats waiting for an answer, attaches a pending draft where
 * there is one, and sorts the whole by priority.
 */
import { type AgentWorkspace, type ReplyQueueItem } from '../../shared/agent.ts';
import { type Clock, parseInstant } from '../base/clock.ts';
import { OWN_VOICE } from '../store/crm-tables.ts';
import type { Reader } from '../store/database.ts';
import type { AiAgentDraftRow } from '../store/rows.ts';
import type { CreatorScope } from './access.ts';
import { ageHoldCondition, isAgeHold } from './drafts/age-hold.ts';
import { formatAgentDraft } from './drafts/drafts.ts';
import { agentIntent, ondiQueuePriority } from './drafts/priority.ts';
import { ondiScripts } from './offers/catalog.ts';
import { agentSettingsRow, type SettingsDeps } from './settings/settings.ts';
import { creatorVoiceProfileRow } from './voice/voice-store.ts';

/** All that the agent's screen shows of a creator. */
export function agentWorkspace(
  deps: SettingsDeps & { clock: Clock },
  { creatorId, agencyId }: CreatorScope,
): AgentWorkspace {
  const { db, clock } = deps;
  const settings = agentSettingsRow(deps, creatorId, agencyId);
  const queue = replyQueue(deps, creatorId, settings.replyMaxAgeMinutes);
  const catalog = ondiScripts(db, agencyId, creatorId);
  const pinnedExamples = settings.pinnedVoiceExamples.length;
  // Counts the creator's own messages that meet the shared `OWN_VOICE` condition, not rows of the
  // examples table. An aggregate without grouping returns a row even when nothing matches, so the
  // result is 0 and not missing.
  const learnedExamples = db.value<number>(
    `SELECT COUNT(*) FROM messages WHERE creator_id = ? AND ${OWN_VOICE}`,
    [creatorId],
  )!;
  // Whole minutes since the fan's last message: 7 minutes 59 seconds count as 7.
  const waits = queue.map(({ lastMessageAt }) =>
    Math.floor((clock.millis() - parseInstant(lastMessageAt)) / 60_000),
  );
  // Either kind of example is enough for the voice: 5 pinned with 0 learned is ready, 4 with 29 is
  // not. The 0 in `Math.max` gives an empty queue a wait of 0 instead of -Infinity, and also
  // covers a message dated slightly ahead of the clock.
  return {
    settings,
    voiceProfile: creatorVoiceProfileRow(db, creatorId, agencyId),
    queue,
    readiness: {
      voice: { ready: pinnedExamples >= 5 || learnedExamples >= 30, pinnedExamples, learnedExamples },
      ppv: {
        ready: catalog.length > 0,
        readyScripts: catalog.length,
        catalog: catalog.map((script, index) => ({
          id: script.id,
          title: script.title || 'Untitled PPV',
          priceCents: script.price_cents,
          paidMediaCount: script.paidMediaCount,
          originalPaidMediaCount: script.originalPaidMediaCount,
          position: index + 1,
        })),
      },
    },
    metrics: {
      needsReply: queue.length,
      oldestWaitMinutes: Math.max(0, ...waits),
      buyingSignals: queue.filter(({ intent }) => intent === 'buying').length,
    },
  };
}

/**
 * The names must equal the column aliases in `replyQueue`, since the rows are spread into the
 * result unchanged. `draftId` is taken out there first.
 */
type QueueRow = Pick<
  ReplyQueueItem,
  | 'fanId'
  | 'handle'
  | 'displayName'
  | 'totalSpendCents'
  | 'lastPurchaseAt'
  | 'lastMessageBody'
  | 'lastMessageAt'
> & { draftId: number | null };

/** The chats that wait for an answer, the most urgent first. A fan held back for their age stays until dismissed. */
function replyQueue(
  { db, clock }: { db: Reader; clock: Clock },
  creatorId: number,
  windowMinutes: number,
): ReplyQueueItem[] {
  // Taken once, so the time window and all the priorities refer to the same moment.
  const now = clock.millis();
  // Shared by both queries, so each must join fans as `f` and messages as `m`. `lastPurchaseAt` is
  // null for a fan without an event of a positive amount.
  const columns = `f.id AS fanId, f.handle, f.display_name AS displayName, f.total_spend_cents AS totalSpendCents,
    (SELECT created_at FROM events WHERE fan_id = f.id AND creator_id = f.creator_id AND amount_cents > 0
     ORDER BY created_at DESC LIMIT 1) AS lastPurchaseAt,
    m.body AS lastMessageBody, m.created_at AS lastMessageAt`;
  // No time window and no limit apply here, so a held fan doesn't age out of the queue. Grouping
  // by fan keeps one row where several held drafts are pending. The inner join on the latest
  // inbound message leaves out a fan who has none.
  const held = db.all<QueueRow>(
    `SELECT ${columns}, d.id AS draftId
     FROM ai_agent_drafts d JOIN fans f ON f.id = d.fan_id
     JOIN messages m ON m.id = (
       SELECT id FROM messages WHERE fan_id = f.id AND direction = 'inbound' ORDER BY created_at DESC, id DESC LIMIT 1)
     WHERE d.creator_id = ? AND d.status = 'pending' AND d.${ageHoldCondition}
     GROUP BY d.fan_id`,
    [creatorId],
  );
  // A chat drops out once a draft for its waiting message was sent. It also drops out when the fan
  // has a draft that meets the age hold condition, so no fan appears in both lists. With a window
  // of 60 minutes at 12:00, questions from 11:00 on are kept, and beyond 120 the longest waiting
  // win.
  const waiting = db.all<QueueRow>(
    `SELECT ${columns}, (
       SELECT id FROM ai_agent_drafts WHERE fan_id = w.fan_id AND source_message_id = w.message_id
         AND status = 'pending' ORDER BY id DESC LIMIT 1) AS draftId
     FROM waiting_chats w JOIN fans f ON f.id = w.fan_id JOIN messages m ON m.id = w.message_id
     WHERE w.creator_id = ? AND w.asked_at >= ? AND NOT EXISTS (
       SELECT 1 FROM ai_agent_drafts d WHERE d.fan_id = w.fan_id
         AND (d.source_message_id = w.message_id AND d.status = 'sent' OR d.${ageHoldCondition}))
     ORDER BY w.asked_at, w.message_id LIMIT 120`,
    [creatorId, new Date(now - windowMinutes * 60_000).toISOString()],
  );
  // The final sort mixes both lists: higher priority first, and the older last message first among
  // equals. Held fans owe their place to the `ageHold` flag, not to coming first here.
  return [...held, ...waiting]
    .map(({ draftId, ...row }) => {
      // A null `draftId` matches no row, because in SQL nothing equals NULL, so the item then
      // carries a null draft.
      const draft = db.get<AiAgentDraftRow>('SELECT * FROM ai_agent_drafts WHERE id = ?', [draftId]);
      const item = { ...row, intent: agentIntent(row.lastMessageBody) };
      const { rank, code } = ondiQueuePriority(
        { ...item, ageHold: draft !== undefined && isAgeHold(draft) },
        now,
      );
      return {
        ...item,
        draft: draft ? formatAgentDraft(draft) : null,
        priority: rank,
        priorityReason: code,
      };
    })
    .sort((a, b) => b.priority - a.priority || parseInstant(a.lastMessageAt) - parseInstant(b.lastMessageAt));
}
