/*
 * Sends texts through `chat.stage` in several kinds of chat on a test site and compares the
 * answer, the text left in the message field and the messages that arrived. `write` and `held` set
 * and read the field inside the page, while `site.faults.answer` spoils chosen posts. Drafts and
 * faults are put in place before the send they concern.
 */
import { expect, test, vi } from 'vitest';
import type { LoggedRequest } from '../testing/fansly-site/request-log.ts';
import { patient } from '../testing/patient.ts';
import { openChats, type OpenChat } from './testing/open-chat.ts';

/**
 * The first shadow root on the page wins over the document, so one script serves both kinds of
 * composer. An empty textarea gives '', which `??` keeps; an editable element has no `value` and
 * falls through to `innerText`.
 */
const held = ({ page }: OpenChat) =>
  page.run<string>(`(() => {
    const shadow = [...document.querySelectorAll('*')].find((one) => one.shadowRoot)?.shadowRoot;
    const field = (shadow ?? document).querySelector('textarea, [contenteditable]');
    return field.value ?? field.innerText;
  })()`);

/**
 * Selects the old content first, so the text replaces it. `execCommand` fires input events, which
 * a plain assignment to `value` does not. JSON.stringify makes a literal that survives quotes and
 * line breaks in the script.
 */
const write = ({ page }: OpenChat, text: string) =>
  page.run(`(() => {
    const shadow = [...document.querySelectorAll('*')].find((one) => one.shadowRoot)?.shadowRoot;
    const field = (shadow ?? document).querySelector('textarea, [contenteditable]');
    field.focus();
    if ('value' in field) field.select(); else getSelection().selectAllChildren(field);
    document.execCommand('${text ? 'insertText' : 'delete'}', false, ${JSON.stringify(text)});
  })()`);

test('words are told as sent when Fansly took them, and the half-written message stands there again', async () => {
  const { site, chats } = await openChats([
    {},
    { emptied: 'pressed' },
    { composer: 'editable', asks: 'page through worker' },
    { composer: 'shadow', emptied: 'pressed' },
  ]);
  const check = async (chat: OpenChat) => {
    const send = (text: string) => chat.stage({ text, stageMode: 'quick' });
    // The chats run side by side on one site, so without this check one chat's post could use up
    // another's fault.
    const isOurs = ({ headers }: LoggedRequest) => headers['authorization'] === chat.fansly.token;
    const refuse = (fault: object) =>
      site.faults.answer('/message', { method: 'POST', times: 1, when: isOurs, ...fault });

    await write(chat, 'Half a thou');
    expect(await send('Hi Sam 😘')).toMatchObject({ ok: true, sent: true });
    expect(await held(chat)).toBe('Half a thou');

    for (const [status, reason] of [
      [429, 'fansly_rate_limited'],
      [500, 'api_post_failed'],
    ] as const) {
      refuse({ status });
      expect(await send(`Refused ${status}`)).toMatchObject({ ok: false, sent: false, reason });
      expect(await held(chat)).toBe('Half a thou');
    }
    // With no draft to put back, the refused words themselves stay in the field, and sending them
    // again must empty it.
    await write(chat, '');
    refuse({ status: 429 });
    expect(await send('Again')).toMatchObject({ ok: false, sent: false });
    expect(await held(chat)).toBe('Again');
    expect(await send('Again')).toMatchObject({ ok: true });
    expect(await held(chat)).toBe('');

    // A late answer, or none at all, must still end in ok.
    refuse({ delayMs: 4_000 });
    expect(await send('Slow')).toMatchObject({ ok: true });
    refuse({ hang: 'headers' });
    expect(await send('Without an answer')).toMatchObject({ ok: true });
    await vi.waitFor(
      () => expect(chat.received().flat()).toEqual(['Hi Sam 😘', 'Again', 'Slow', 'Without an answer']),
      patient,
    );
  };
  await Promise.all(chats.map(check));
});

test.each([-600_000, 600_000])(
  'a text is known again though the clocks are %i ms apart, and is not taken for an earlier one',
  async (apart) => {
    const { site, chats } = await openChats([{}], { now: () => Date.now() + apart });
    const [chat] = chats as [OpenChat];
    // With `hasKept`, the condition itself stores the message before the 500 goes out, so the post
    // fails although its words are in the chat.
    const fail = (hasKept: boolean) =>
      site.faults.answer('/message', {
        method: 'POST',
        times: 1,
        status: 500,
        when: () => !hasKept || site.world.write(chat.chat, chat.fansly, 'Hi') !== null,
      });
    // Two decoys, the account's own 'Hi' from a minute ago and the fan's 'Hi' from now: neither
    // may count as proof of the new one.
    site.world.write(chat.chat, chat.fansly, 'Hi', { at: site.world.now() - 60_000 });
    site.world.write(chat.chat, chat.chat.fan, 'Hi');
    fail(false);
    expect(await chat.stage({ text: 'Hi', stageMode: 'quick' })).toMatchObject({ ok: false, sent: false });
    fail(true);
    expect(await chat.stage({ text: 'Hi', stageMode: 'quick' })).toMatchObject({ ok: true });
    // The two decoys and the kept message; the first refused attempt adds none.
    expect(chat.chat.messages).toHaveLength(3);
  },
);

test('words are proved by the chat where nobody sees them leave, and the half-written message stays', async () => {
  const { chats } = await openChats([{ asks: 'worker' }, { asks: 'worker', emptied: 'pressed' }]);
  await Promise.all(
    chats.map(async (chat) => {
      await write(chat, 'Half a thou');
      expect(await chat.stage({ text: 'Hi', stageMode: 'quick' })).toMatchObject({ ok: true });
      expect(chat.received()).toEqual([['Hi']]);
      await vi.waitFor(async () => expect(await held(chat)).toBe('Half a thou'), patient);
    }),
  );
});
