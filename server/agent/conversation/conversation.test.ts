/*
 * Checks the tempo of a chat and the voice profile of a creator against one shared agent service.
 * Each test makes its own chats there, with messages given as a text and its age in seconds, where
 * a leading ">" marks the creator's side. The expected numbers follow from the points, medians and
 * limits in the tested modules.
 */
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { type AgentService, startAgentService } from '../testing/agent-service.ts';
import { ondiStyleSamples } from './style-samples.ts';
import { ondiConversationTempo } from './tempo.ts';
import { ondiVoiceProfile } from './voice-statistics.ts';

let service: AgentService;
beforeAll(async () => {
  service = await startAgentService();
});
afterAll(() => service.stop());

describe('the tempo of a chat', () => {
  // Three gaps of 30 seconds. Four messages in five minutes give 4 points, four in fifteen minutes
  // 1, and the short median gap 3, which makes the score of 8.
  const lively: [string, number][] = [
    ['hey', 100],
    ['you there', 70],
    ['hello', 40],
    ['??', 10],
  ];
  // The last column is the delay before the small shift for fan and message. The first row has
  // learned 120 seconds, which a cool chat cuts to 85.
  test.each([
    ['a quiet chat takes its learned time', [['hey', 4000]], 0, { level: 'cool', intensityScore: 0 }, 85],
    ['four messages in a row', lively, 0, { level: 'hot', intensityScore: 8 }, 22],
    ['a word of buying', [['vill du öppna den?', 4000]], 0, { level: 'cool', buyingSignal: true }, 30],
    [
      'a purchase ten minutes ago',
      [['thanks', 4000]],
      600,
      { level: 'active', purchaseCount30Minutes: 1 },
      12,
    ],
    ['a purchase an hour ago', [['thanks', 4000]], 3600, { level: 'warm', purchaseCount2Hours: 1 }, 24],
  ] as [string, [string, number][], number, object, number][])(
    '%s',
    async (_name, messages, boughtAgo, expected, base) => {
      const chats = service.chats();
      const { fanId } = await chats.fan(...messages);
      if (boughtAgo) {
        service.db.run(
          `INSERT INTO events (creator_id, fan_id, type, amount_cents, created_at) VALUES (?, ?, 'purchase', 500, ?)`,
          [chats.creatorId, fanId, chats.ago(boughtAgo)],
        );
      }
      const tempo = ondiConversationTempo(service, {
        creatorId: chats.creatorId,
        fanId,
        sourceMessageId: 1,
        sourceBody: '',
        typicalReplyDelaySeconds: 120,
      });
      // The texts are shorter than 45 characters and add no typing time, so the shift of at most
      // five seconds is the whole difference.
      expect(tempo).toMatchObject(expected);
      // A few seconds more or less, so that nobody answers by the clock.
      expect(Math.abs(tempo.recommendedReplyDelaySeconds - base)).toBeLessThanOrEqual(5);
    },
  );
});

test('a voice is read from pinned examples and own replies, without what the agent wrote itself', async () => {
  const { owner, creatorId, ...chats } = service.chats();
  // Without any samples the profile consists of fallbacks.
  expect(ondiVoiceProfile(service.db, creatorId)).toMatchObject({
    averageMessageCharacters: 35,
    p90MessageCharacters: 60,
    preferredLaughter: '',
    avoidTerms: [],
    typicalReplyDelaySeconds: 75,
  });
  await chats.settings({ pinnedVoiceExamples: ['Missed you hjärtat ❤️'] });
  const fan = await chats.fan(
    ['hey', 4000],
    ['>haha, dd?', 3900],
    ['what?', 3000],
    ['>missed you hjärtat ❤️', 2910],
    ['and now?', 100],
  );
  const { draft } = (await chats.draft(fan.fanId)).body;
  // Style samples leave out a copy only if its draft has the status "sent", so the delivery is
  // reported before the samples are read.
  await owner.post(`/api/agent/drafts/${draft.id}/delivery`, { ok: true });
  await chats.read(fan, [`>${draft.body}`, 0]);
  // The creator's own "missed you" differs from the pinned line in case alone and gives way to it.
  expect(ondiStyleSamples(service.db, creatorId).map(({ body }) => body)).toEqual([
    'Missed you hjärtat ❤️',
    'haha, dd?',
  ]);
  // The creator answered after 100 and 90 seconds. The upper of the two middle values is taken,
  // and the agent's reply, 100 seconds after its question, leaves it at 100.
  expect(ondiVoiceProfile(service.db, creatorId)).toMatchObject({
    pinnedSampleCount: 1,
    preferredLaughter: 'haha',
    preferredAddress: 'hjärtat',
    preferredShortForms: ['dd'],
    avoidTerms: ['hihi', 'hehe', 'bby', 'baby'],
    favoriteEmojis: ['❤️'],
    typicalReplyDelaySeconds: 100,
  });
});
