/*
 * Checks two pure functions: the rules that stop a stored draft from being sent, and the ranking
 * of the reply queue. The policy table feeds in one draft per row and expects a violation code, or
 * an empty text where the draft may stay. The queue test ranks seven fans against one fixed time,
 * so its result doesn't depend on when it runs.
 */
import { expect, test } from 'vitest';
import { ondiDraftPolicyViolation } from './policy.ts';
import { agentIntent, ondiQueuePriority } from './priority.ts';

/**
 * The second instant is exactly where the current policy starts, and the first is one second
 * earlier. The policy compares with >=, so the second already counts as current.
 */
const [before, after] = ['2026-08-27T10:59:59.000Z', '2026-08-27T11:00:00.000Z'];

// The rows leave read_messages out, so 'outdated_policy' can come only from the draft's date here;
// a null date counts as old. A count of media matters in an offer alone, which is why '3 videos'
// passes as a reply.
test.each([
  ['reply', 'hey', before, '', ''],
  ['reply', 'hey', before, 'identity_question', 'outdated_safety_policy'],
  ['escalate', '', before, 'minor_detected', ''],
  ['escalate', 'reply manually', before, 'age_risk_explicit', ''],
  ['reply', 'please COMPLETE Ondi first', after, '', 'internal_setup_text_leak'],
  ['offer', 'hey', before, '', 'outdated_policy'],
  ['offer', 'hey', null, '', 'outdated_policy'],
  ['offer', '2 videos for you', after, '', ''],
  ['offer', '3 videos for you', after, '', 'ppv_claims_more_than_two_media'],
  ['offer', 'du får 3x bilder', after, '', 'ppv_claims_more_than_two_media'],
  ['offer', '12 media', after, '', 'ppv_claims_more_than_two_media'],
  ['offer', 'all my videos', after, '', 'ppv_overclaims_catalog'],
  ['offer', 'där jag maxar  allt', after, '', 'ppv_overclaims_catalog'],
  ['reply', '3 videos', after, '', ''],
])('%s "%s" of %s (%s): "%s"', (action, body, created_at, reason_code, expected) => {
  expect(ondiDraftPolicyViolation({ action, body, created_at, reason_code })).toBe(expected);
});

test('who is answered first', () => {
  const now = Date.parse('2026-09-10T12:00:00.000Z');
  const ago = (hours: number) => new Date(now - hours * 3_600_000).toISOString();
  // The defaults match no rule and rank 100, so any higher rank comes from what a case overrides.
  const rank = (more: object) =>
    ondiQueuePriority(
      {
        lastMessageBody: 'hey',
        lastPurchaseAt: null,
        totalSpendCents: 0,
        intent: 'conversation',
        lastMessageAt: ago(1),
        ...more,
      },
      now,
    );
  // Several items meet a lower rule too, which proves the order: the first has spent enough for
  // 400 but gets 700. The fourth bought 25 hours ago, just too late for 500, and its 10,000 cents
  // are exactly enough for 400. The sixth wrote 6 minutes ago, inside the limit of 10.
  expect(
    [
      { ageHold: true, totalSpendCents: 20_000 },
      { lastMessageBody: 'Jag betalade men det funkar inte' },
      { lastPurchaseAt: ago(2), totalSpendCents: 20_000 },
      { lastPurchaseAt: ago(25), totalSpendCents: 10_000 },
      { intent: agentIntent('sending you a picture') },
      { lastMessageAt: ago(0.1) },
      {},
    ].map((item) => rank(item).rank),
  ).toEqual([700, 600, 500, 400, 300, 200, 100]);
});
