import { expect, test, vi } from 'vitest';
import type { Look } from '../testing/fansly-site/creator.ts';
import { openChats, type OpenChat } from './testing/open-chat.ts';

const looks: Partial<Look>[] = [
  { delayMs: 1_500 },
  { composer: 'editable', priceIn: 'composer', language: 'sv' },
  { composer: 'shadow', priceIn: 'permissions', controls: 'div', mediaMenuHears: 'users' },
];

const script = ({ medium }: OpenChat) => ({
  text: 'Hi Sam,\nlook at this',
  priceCents: 1_500,
  paidMedia: [medium('beach.jpg')],
  previewMedia: [medium('teaser.jpg', 'preview')],
  stageMode: 'full',
});

test('whatever the page is made of, a script with a preview goes out once and at its price, and a text by itself', async () => {
  const { chats } = await openChats(looks);
  await Promise.all(
    chats.map(async (chat) => {
      const missing = {
        ...script(chat),
        previewMedia: [{ title: 'gone.jpg', media_id: '123456789012345678' }],
      };
      expect(await chat.stage(missing)).toMatchObject({ ok: false, sent: false, reason: 'tile_not_found' });
      expect(await chat.stage({ text: 'Hi', stageMode: 'quick' })).toMatchObject({ ok: true });

      const wanted = script(chat);
      expect(await chat.stage(wanted)).toMatchObject({
        ok: true,
        reason: '',
        mediaAttached: true,
        priceSet: true,
      });
      expect(chat.received()).toEqual([['Hi'], [wanted.text, 1_500]]);
      const sold = chat.fansly.media.find(
        ({ id }) => id === chat.chat.messages[1]!.attachments[0]!.contentId,
      );
      expect(sold).toMatchObject({
        mediaId: wanted.paidMedia[0]!.media_id,
        previewId: wanted.previewMedia[0]!.media_id,
      });
    }),
  );
});

test('two creators send paid media at once, each to their own fan', async () => {
  const { chats } = await openChats([{}, {}]);
  await Promise.all(
    chats.map(async (chat, index) => {
      const paidMedia = [chat.medium('one.jpg'), chat.medium('two.jpg')].slice(index);
      const text = `Hi from ${chat.fansly.username}`;
      const request = { text, priceCents: 1_500, paidMedia, previewMedia: [], stageMode: 'full' };
      // The window asks again when the first answer takes too long.
      const [first, again] = await Promise.all([chat.stage(request), chat.stage(request)]);
      expect(first).toMatchObject({ ok: true, steps: [{ viaApi: true, attached: paidMedia.length }] });
      expect(again).toEqual(first);
      expect(chat.received()).toEqual([[text, 1_500]]);
    }),
  );
});

test('what goes wrong on the way ends in one message or none, and is told as it was', async () => {
  const { site, chats } = await openChats([{}]);
  const chat = chats[0]!;
  const kim = site.world.addFan({ username: 'kim', displayName: 'Kim' });
  const other = site.world.openChat(chat.fansly, kim);
  const { page } = chat;
  const send = async (text: string) => {
    const before = chat.received().length;
    const { ok, reason } = await chat.stage({ ...script(chat), text });
    return { ok, reason, received: chat.received().slice(before) };
  };

  site.faults.nextMedium = { price: 3_000 };
  expect(await send('Wrong price')).toEqual({
    ok: false,
    reason: 'price_not_set',
    received: [['Wrong price', 300]],
  });

  site.faults.nextMessage = { withoutAttachments: true };
  const reason = 'message_delivery_unverified';
  expect(await send('Lost media')).toEqual({ ok: false, reason, received: [['Lost media']] });

  site.faults.answer('/message', { method: 'POST', delayMs: 6_000, times: 1 });
  const busy = page.run(
    'setTimeout(() => { const end = Date.now() + 4000; while (Date.now() < end); }, 1500)',
  );
  expect(await send('Late')).toEqual({ ok: true, reason: '', received: [['Late', 1_500]] });
  await busy;

  const elsewhere = send('For Sam alone');
  await vi.waitUntil(() => page.run<boolean>('document.body.innerText.includes("Media Vault")'), 10_000);
  await page.run(`document.querySelector('a[href="/messages/${other.groupId}"]').click()`);
  expect(await elsewhere).toEqual({ ok: false, reason: 'chat_changed', received: [] });
  expect(other.messages).toEqual([]);
});
