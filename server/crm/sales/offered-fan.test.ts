/*
 * Checks whom the service names as the buyer when a sale tells only the number of the copy and the
 * chat. Each row uses scripts for one or more fans, some with a message in a chat, and then asks
 * for the fan of one sale. Null is expected wherever the copy and the chat don't point to exactly
 * one known fan.
 */
import { expect, onTestFinished, test } from 'vitest';
import { startTestService } from '../../testing/test-service.ts';

const bundle = '800000000000000001';
const lark = { platformFanId: '700100100', handle: 'lark7', displayName: 'Lark' };
const sam = { platformFanId: '700100200', handle: 'sam', displayName: 'Sam' };

interface Sent {
  fan: typeof lark;
  /** A script without a text leaves no message, and so no chat. */
  chat?: string;
  /**
   * Left out, it is the number that the sale asks for.
   */
  copy?: string;
  ofColleague?: boolean;
}

test.each<[string, Sent[], object | null]>([
  [
    'whom it was sent to',
    [
      { fan: lark, chat: '91' },
      { fan: sam, chat: '92', copy: '800000000000000002' },
    ],
    lark,
  ],
  ['whom it was sent to without a text', [{ fan: lark }], lark],
  ['nobody, if that fan writes in another chat', [{ fan: lark, chat: '911' }], null],
  ['nobody, if two have got it', [{ fan: lark }, { fan: sam }], null],
  ['nobody of whom only a name is known', [{ fan: { ...lark, platformFanId: '' } }], null],
  ['nobody of another creator’s', [{ fan: lark, ofColleague: true }], null],
  ['nobody who has got a number that begins alike', [{ fan: lark, copy: `${bundle}1` }], null],
])('the number of a sold copy names %s', async (_name, sent, expected) => {
  const service = await startTestService();
  // Registered at once, so that the service also stops when an expectation fails.
  onTestFinished(() => service.stop());
  const owner = service.owner();
  const [own, colleague] = [service.creator(owner.agencyId), service.creator(owner.agencyId)];
  for (const { fan, chat, copy = bundle, ofColleague } of sent) {
    const creatorId = ofColleague ? colleague : own;
    const script = { creatorId, title: 'Lake', body: 'Look', price_cents: 2_500 };
    const { id } = (await owner.post('/api/scripts', script)).body;
    await owner.post(`/api/scripts/${id}/use`, {
      platformFanId: fan.platformFanId,
      fanHandle: fan.handle,
      fanDisplayName: fan.displayName,
      attachmentIds: [copy],
    });
    // The chat is the middle part of the hash. Chat 911 begins like the sale's 91, so comparing
    // only the beginnings would wrongly name the fan.
    const messages = [{ direction: 'outbound', body: 'Look', sourceHash: `fansly-message:${chat}:5` }];
    if (chat) await owner.post('/api/messages/bulk', { creatorId, fan, messages });
  }
  const sale = { creatorId: own, fanslyMediaId: bundle, chatGroupId: '91' };
  expect((await service.shell.post('/api/internal/offered-fan', sale)).body).toEqual({ fan: expected });
});
