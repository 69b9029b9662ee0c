/*
 * Stages messages on simulated creator pages and compares two accounts of each: the answer that
 * stage gives and what the fan's chat then holds. The tests run in real time, so whatever the page
 * does on its own is waited for with patient before the next step. Faults are set on the shared
 * site before the call they are meant for. Most scripts go through send, which looks only at
 * messages added since it began; attachByHand fills the composer, and expectRefused then shows
 * that nothing leaves it.
 */
import { expect, test, vi } from 'vitest';
import type { Look } from '../testing/fansly-site/creator.ts';
import { openChats, type OpenChat } from './testing/open-chat.ts';
import { patient } from '../testing/patient.ts';
import { personAt } from '../testing/person.ts';

/**
 * One chat is opened for each entry, and an entry names only where it departs from the defaults.
 */
const looks: Partial<Look>[] = [
  { delayMs: 900 },
  { composer: 'editable', priceIn: 'composer', language: 'sv' },
  { composer: 'shadow', priceIn: 'permissions', controls: 'div', mediaMenuHears: 'users' },
];

/**
 * Each call adds new media, so two scripts for one chat sell different files under the same names.
 * The preview is what sends a staging through the page's own picker; paid media without one go out
 * through the API.
 */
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
      // No medium has this preview's id, so the picker finds no tile for it. The paid medium does
      // exist, and still nothing may be sent.
      const missing = {
        ...script(chat),
        previewMedia: [{ title: 'gone.jpg', media_id: '123456789012345678' }],
      };
      expect(await chat.stage(missing)).toMatchObject({ ok: false, sent: false, reason: 'tile_not_found' });
      // A medium left behind by the failed script would have this text refused, so its success
      // shows that the composer was emptied.
      expect(await chat.stage({ text: 'Hi', stageMode: 'quick' })).toMatchObject({ ok: true });

      const wanted = script(chat);
      expect(await chat.stage(wanted)).toMatchObject({
        ok: true,
        reason: '',
        mediaAttached: true,
        priceSet: true,
      });
      // A row is the text followed by the price in cents of each attachment. "Hi" has none, and
      // the script that failed has no row at all.
      expect(chat.received()).toEqual([['Hi'], [wanted.text, 1_500]]);
      // The message names only the id of what was sold. Looking that up shows that the right file
      // carries the price and that the preview hangs on it.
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

test('the button for media is looked for once, also when it is the last of several', async () => {
  const { chats } = await openChats([{ mediaButton: 'last' }]);
  const [chat] = chats as [OpenChat];
  // Both messages go through the same page, so the second can use what the first found out. Were
  // the first to take 9 s, the second would have to stay below 5 s.
  const times: number[] = [];
  for (const text of ['First', 'Second']) {
    const start = Date.now();
    expect(await send(chat, text)).toMatchObject({ ok: true });
    times.push(Date.now() - start);
  }
  // Each wrong button takes seconds.
  expect(times[0]! - times[1]!).toBeGreaterThan(4_000);
});

test('two creators send paid media at once, each to their own fan', async () => {
  const { chats } = await openChats([{}, {}]);
  await Promise.all(
    chats.map(async (chat, index) => {
      // The first creator sends both files and the second only two.jpg, so the attached counts
      // must be 2 and 1; media that strayed between the pages would show.
      const paidMedia = [chat.medium('one.jpg'), chat.medium('two.jpg')].slice(index);
      const text = `Hi from ${chat.fansly.username}`;
      const request = { text, priceCents: 1_500, paidMedia, previewMedia: [], stageMode: 'full' };
      // The window asks again when the first answer takes too long.
      const [first, again] = await Promise.all([chat.stage(request), chat.stage(request)]);
      expect(first).toMatchObject({ ok: true, steps: [{ viaApi: true, attached: paidMedia.length }] });
      expect(again).toEqual(first);
      // Two requests were made, but one row may exist: the second has to share the first one's
      // sending, not merely its wording.
      expect(chat.received()).toEqual([[text, 1_500]]);
    }),
  );
});

/** Sends a script with a preview, and tells what the fan got of it. */
async function send(chat: OpenChat, text: string) {
  // Counting first keeps earlier messages out of the result, so a test can send several times in
  // one chat and compare each by itself.
  const before = chat.received().length;
  const { ok, reason } = await chat.stage({ ...script(chat), text });
  return { ok, reason, received: chat.received().slice(before) };
}

test('what Fansly makes of a message is told as it was, and nothing of it stays for the next', async () => {
  const { site, chats } = await openChats([{}]);
  const chat = chats[0]!;
  // The site counts ten units to the cent, so 3_000 reaches the fan as 300 cents. The message is
  // out by the time the price proves wrong: the answer is a failure although the fan has received
  // something.
  site.faults.nextMedium = { price: 3_000 };
  const mispriced = { ok: false, reason: 'price_not_set', received: [['Wrong price', 300]] };
  expect(await send(chat, 'Wrong price')).toEqual(mispriced);

  const unproved = { ok: false, reason: 'message_delivery_unverified' };
  // The words arrive without their medium. That must not pass for a delivery, nor be reported as
  // if nothing had gone out.
  site.faults.nextMessage = { withoutAttachments: true };
  expect(await send(chat, 'Lost media')).toEqual({ ...unproved, received: [['Lost media']] });

  site.faults.answer('/message', { method: 'POST', status: 500, times: 1 });
  expect(await send(chat, 'Refused')).toEqual({ ok: false, reason: 'api_post_failed', received: [] });
  // Follows a refused script on the same page: words or media left over from it would block this
  // text or go along with it.
  expect(await chat.stage({ text: 'Text alone', stageMode: 'quick' })).toMatchObject({ ok: true });
  await vi.waitFor(() => expect(chat.received().at(-1)).toEqual(['Text alone']), patient);

  // Fansly wants no more questions for a while, but its answer to the message names the media.
  site.faults.answer('/message', { method: 'GET', status: 429, retryAfter: 60, times: 1 });
  expect(await send(chat, 'Answer alone')).toEqual({
    ok: true,
    reason: '',
    received: [['Answer alone', 1_500]],
  });
});

test('a message survives a page that hangs, and goes to nobody when another chat is opened', async () => {
  const { site, chats } = await openChats([{}]);
  const chat = chats[0]!;
  const { page } = chat;
  site.faults.answer('/message', { method: 'POST', delayMs: 6_000, times: 1 });
  // The loop holds the page's script thread for 4 s, beginning 1.5 s from now, so timers due in
  // between fire late. Together with the answer delayed by 6 s, this would trip a sending that
  // took lateness for failure and tried again.
  const busy = page.run(
    'setTimeout(() => { const end = Date.now() + 4000; while (Date.now() < end); }, 1500)',
  );
  expect(await send(chat, 'Late')).toEqual({ ok: true, reason: '', received: [['Late', 1_500]] });
  await busy;

  const kim = site.world.openChat(chat.fansly, site.world.addFan({ username: 'kim', displayName: 'Kim' }));
  // Not awaited, because the chat has to change while the script is still under way.
  const forSam = send(chat, 'For Sam alone');
  // The vault's heading shows that the picker is open: the staging has begun, but its media are
  // not yet in the composer.
  await vi.waitUntil(() => page.run<boolean>('document.body.innerText.includes("Media Vault")'), patient);
  await page.run(`document.querySelector('a[href="/messages/${kim.groupId}"]').click()`);
  expect(await forSam).toEqual({ ok: false, reason: 'chat_changed', received: [] });

  // Kim's chat is open now, while stagedFor names Sam's. Without a preview neither request needs
  // the composer, so both can reach Sam past it.
  const forSamFromHere = { ...script(chat), previewMedia: [], stagedFor: { groupId: chat.chat.groupId } };
  for (const request of [
    { ...forSamFromHere, text: 'Words alone', paidMedia: [], priceCents: 0, stageMode: 'quick' },
    { ...forSamFromHere, text: 'For sale' },
  ]) {
    expect(await chat.stage(request)).toMatchObject({ ok: true });
  }
  expect(chat.received().slice(1)).toEqual([['Words alone'], ['For sale', 1_500]]);
  expect(kim.messages).toEqual([]);
});

test('a switch that heeds only the user still gets its price, and one that stays off sells nothing', async () => {
  const { chats } = await openChats([
    { purchaseHears: 'users' },
    { purchaseHears: 'users', priceIn: 'composer' },
    { purchaseHears: 'nobody' },
  ]);
  const sent = await Promise.all(chats.map((chat) => send(chat, 'Hi Sam')));
  const priced = { ok: true, reason: '', received: [['Hi Sam', 1_500]] };
  // On the third page the switch can't be turned on, and the message is held back whole instead of
  // going out with free media.
  expect(sent).toEqual([priced, priced, { ok: false, reason: 'price_not_set', received: [] }]);
});

test('of two files with one name the script’s own is sold, and none while the composer holds others', async () => {
  const { chats } = await openChats([{ tileIds: false }]);
  const chat = chats[0]!;
  const wanted = script(chat);
  // A second beach.jpg, added after the script took its own. The name now fits two files, and only
  // the media id tells them apart.
  chat.medium('beach.jpg');
  expect(await chat.stage(wanted)).toMatchObject({ ok: true });
  const sold = chat.chat.messages[0]!.attachments[0]!.contentId;
  expect(chat.fansly.media.find(({ id }) => id === sold)).toMatchObject({
    mediaId: wanted.paidMedia[0]!.media_id,
  });

  // From here on the composer holds a medium that no script put there; the chat must stay at the
  // one message already sold.
  await attachByHand(chat);
  await expectRefused(chat, 1);
});

async function attachByHand({ page }: OpenChat) {
  // Each button appears only after the step before it. Until then find gives undefined, the click
  // throws, and waitFor tries again.
  const press = (text: string) =>
    vi.waitFor(
      () =>
        page.run(
          `[...document.querySelectorAll('button')].find((one) => one.innerText === '${text}').click()`,
        ),
      patient,
    );
  await page.run(`document.querySelector('textarea').parentElement.querySelector('button').click()`);
  await press('From Vault');
  await vi.waitFor(
    () => page.run(`document.querySelector('[role=dialog] img + div + span').click()`),
    patient,
  );
  for (const text of ['Add 1 Media', 'Upload']) await press(text);
  // The 48-pixel image is the sign that the medium has reached the composer. Returning earlier
  // would let the next staging find it still empty.
  await vi.waitUntil(() => page.run<boolean>(`!!document.querySelector('img[width="48"]')`), patient);
}

/**
 * The count takes in all messages of the chat, the fan's and earlier ones too. Both a bare text
 * and a script must be refused, since either could carry off the medium that is waiting.
 */
async function expectRefused(chat: OpenChat, messages: number) {
  for (const request of [
    { text: 'Hello', stageMode: 'quick' },
    { ...script(chat), text: 'Again' },
  ]) {
    expect(await chat.stage(request)).toMatchObject({ ok: false, reason: 'media_left_in_composer' });
  }
  expect(chat.chat.messages).toHaveLength(messages);
}

test('pictures and words of the chat are no media of the composer, whose own never go along', async () => {
  const { chats, site } = await openChats([
    { sendLabel: 'Skicka', previewIn: 'message' },
    { sendLabel: 'Senden', previewIn: 'message', attachedIn: 'chat', removable: false },
  ]);
  await Promise.all(
    chats.map(async (chat) => {
      // The fan's message brings a picture and the words "close" and "remove" into the chat. A
      // search of the whole page for attached media would take these for the composer's and refuse
      // every staging below.
      const { id } = chat.fansly.addMedium({ filename: 'door.jpg' });
      const attachments = [{ contentType: 1, contentId: id, pos: 0 }];
      site.world.write(chat.chat, chat.chat.fan, 'Come closer, close the door and remove that', {
        attachments,
      });
      const wanted = script(chat);
      const free = { ...wanted, text: 'Two for free', priceCents: 0 };
      for (const request of [
        { text: 'Hi', stageMode: 'quick' },
        wanted,
        { text: 'So?', stageMode: 'quick' },
        free,
      ]) {
        expect(await chat.stage(request)).toMatchObject({ ok: true, reason: '' });
      }
      const received = chat.received().slice(1);
      expect(received.map(([text]) => text)).toEqual(['Hi', wanted.text, 'So?', free.text]);
      // With the preview in the message it is a second attachment, free beside the sold one. The
      // script without a price, below, leaves a single attachment at 0.
      expect(received[1]).toEqual([wanted.text, 1_500, 0]);
      expect(received[3]).toEqual([free.text, 0]);
      await attachByHand(chat);
      // Five are the fan's message and the four just sent.
      await expectRefused(chat, 5);
    }),
  );
});

test('who opens another chat while media are being attached hears of that, whatever becomes of the picker', async () => {
  // One page keeps its picker open when the chat changes and the other closes it. Both must give
  // the same reason, not a complaint about a picker that went away.
  const { site, chats } = await openChats([{ overlaysStay: true }, { overlaysStay: false }]);
  await Promise.all(
    chats.map(async (chat) => {
      const { page } = chat;
      const kim = site.world.openChat(
        chat.fansly,
        site.world.addFan({ username: 'kim', displayName: 'Kim' }),
      );
      const forSam = send(chat, 'For Sam alone');
      await vi.waitUntil(() => page.run<boolean>('document.body.innerText.includes("Media Vault")'), patient);
      await page.run(`document.querySelector('a[href="/messages/${kim.groupId}"]').click()`);
      expect(await forSam).toEqual({ ok: false, reason: 'chat_changed', received: [] });
      expect(kim.messages).toEqual([]);
    }),
  );
});

test('who presses Send while a script’s media are in the composer sends nothing of it, and keeps their words', async () => {
  const { chats } = await openChats([
    { priceIn: 'composer', delayMs: 600 },
    { composer: 'shadow', priceIn: 'permissions', delayMs: 600, sendLabel: 'Senden' },
  ]);
  await Promise.all(
    chats.map(async (chat) => {
      const { page } = chat;
      const me = personAt(page);
      // Looks into shadow roots as well, since the second page keeps its field in one.
      const field = `[...document.querySelectorAll('*')].map((one) => (one.shadowRoot ?? one).querySelector('textarea')).find(Boolean)`;
      await page.run(`${field}.focus()`);
      await page.run(`document.execCommand('insertText', false, 'Half a thou')`);
      const sending = send(chat, 'Hi Sam');
      // Now the script's media are attached but not sent, the moment in which a press of Send
      // could give them away without their price.
      await vi.waitUntil(() => page.run<boolean>(`!!document.querySelector('img[width="48"]')`), patient);
      await me.click('Send');
      await page.run(`${field}.focus()`);
      await me.press('Enter');
      expect(await sending).toEqual({ ok: true, reason: '', received: [['Hi Sam', 1_500]] });
      // The draft has to be back in the field after the script used it; pressing Send afterwards
      // must work again, which brings the second message.
      expect(await page.run(`${field}.value`)).toBe('Half a thou');
      await me.click('Send');
      await vi.waitFor(() => expect(chat.received()).toHaveLength(2), patient);
    }),
  );
});
