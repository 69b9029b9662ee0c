/*
 * Builds a creator's voice from the replies already in the database. The newest ones are read
 * together with the fan message each of them followed, and all of them shape the profile. The
 * first 300 also replace the examples learned from history before. With too few replies it refuses
 * before anything is written, so the old voice stays.
 */
import type { Clock } from '../../base/clock.ts';
import { refuse } from '../../base/errors.ts';
import { analyzeCreatorMessages } from '../../creator-voice-engine/analyze.ts';
import { classifyConversation } from '../../creator-voice-engine/classify.ts';
import type { Writer } from '../../store/database.ts';
import { fanNames, ordinaryWords, withoutNames } from '../conversation/fan-names.ts';
import {
  addExample,
  creatorVoiceProfileRow,
  removeExamples,
  saveCreatorVoiceProfile,
} from './voice-store.ts';

const fewestReplies = 100;
const mostExamples = 300;

/** Learns a voice from the creator's newest own replies; answers how many there were. */
export function learnVoice(
  deps: { db: Writer; clock: Clock },
  creatorId: number,
  agencyId: number,
  limit: number,
): number {
  const { db, clock } = deps;
  // Replies whose source hash starts with 'ondi' are left out. The fan message is the newest
  // inbound one before the reply, and the id decides between messages of the same time.
  const replies = db.all<{
    body: string;
    names: string | null;
    created_at: string;
    fan_message: string | null;
  }>(
    `SELECT body, ${fanNames('own.fan_id')} AS names, created_at, (
       SELECT body FROM messages asked
       WHERE asked.fan_id = own.fan_id AND asked.direction = 'inbound'
         AND (asked.created_at, asked.id) < (own.created_at, own.id)
       ORDER BY asked.created_at DESC, asked.id DESC LIMIT 1) AS fan_message
     FROM messages own
     WHERE creator_id = ? AND direction = 'outbound' AND length(trim(body)) BETWEEN 2 AND 1000
       AND lower(substr(COALESCE(source_hash, ''), 1, 4)) <> 'ondi'
     ORDER BY created_at DESC, id DESC LIMIT ?`,
    [creatorId, limit],
  );
  // Short and empty replies were dropped by the query, so they don't count towards the 100. A
  // `limit` below 100 would end here every time.
  if (replies.length < fewestReplies) {
    refuse(
      409,
      `Ondi needs at least ${fewestReplies} real creator replies before it can learn this voice reliably.`,
    );
  }
  const ordinary = ordinaryWords(db, creatorId);
  // Fans' names are taken out before the analysis, so that they don't pass for words of the
  // creator.
  const profile = analyzeCreatorMessages(
    replies.map(({ body, names }) => withoutNames(body, names, ordinary)),
    creatorVoiceProfileRow(db, creatorId, agencyId),
    clock,
  );
  db.transaction(() => {
    saveCreatorVoiceProfile(deps, creatorId, agencyId, profile);
    // Only examples from history go. Those a person wrote, edited or approved stay, and the shared
    // transaction keeps a failure from leaving the creator with none.
    removeExamples(db, creatorId, agencyId, ['historical', 'imported_history']);
    for (const reply of replies.slice(0, mostExamples)) {
      const fanMessage = (reply.fan_message ?? '').slice(0, 1000);
      // Quality runs from 62 to 92: 35 characters give 92, 50 give 77, and from 65 on it stays at
      // 62. A reply with no fan message before it is classified by its own text.
      addExample(deps, creatorId, agencyId, {
        creatorMessage: reply.body.slice(0, 1000),
        fanMessage,
        classification: classifyConversation(fanMessage || reply.body),
        source: 'historical',
        // Chat replies of some 35 characters are the most typical ones.
        quality: 92 - Math.min(30, Math.abs(reply.body.length - 35)),
        createdAt: reply.created_at,
      });
    }
  });
  // Counts the replies analysed, which can be more than the examples kept: 500 against 300.
  return replies.length;
}
