/*
 * Checks that a sent message passes only with the sold file at its price, whether or not the
 * preview shows beside it for free.
 */
import { expect, test } from 'vitest';
import { fakeClock } from '../../testing/fake-clock.ts';
import { createDeliveryChecks } from './checks.ts';

/**
 * The id differs from `mediaId` because attachments name the first, while sold files and previews
 * are compared by the second. Prices are ten units to a cent, so 15_000 meets the 1_500 below.
 */
const medium = (mediaId: string, price = 0) => ({
  id: `of ${mediaId}`,
  mediaId,
  permissions: { permissionFlags: [{ price }] },
});

test.each([
  ['the paid medium, with its preview inside', [medium('sold', 15_000)], true],
  ['a free preview beside it', [medium('teaser'), medium('sold', 15_000)], true],
  ['another free file beside it', [medium('sold', 15_000), medium('other')], false],
  ['another file at the price', [medium('other', 15_000)], false],
  ['the preview at the price', [medium('teaser', 15_000)], false],
])('a message with %s is told as it is', async (_case, accountMedia, ok) => {
  const clock = fakeClock();
  const attachments = accountMedia.map(({ id }) => ({ contentType: 1, contentId: id }));
  const chat = { messages: [{ id: '7', content: 'Hi', attachments }], accountMedia, accountMediaBundles: [] };
  const checks = createDeliveryChecks({
    clock,
    requests: { readMessages: async () => chat, fetchAccountMediaRow: async () => null },
    fetchMessagingPartnerAccountId: async () => '',
  });
  const check = await checks.verifySentMessageDelivery({
    groupId: '1',
    messageId: '7',
    content: 'Hi',
    expectedAttachmentCount: 1,
    priceCents: 1_500,
    files: ['sold'],
    previewFiles: ['teaser'],
  });
  // Files are compared before the price, so a preview that costs something fails as a wrong file.
  expect(check).toMatchObject(ok ? { ok } : { ok, reason: 'media_attach_failed' });
});
