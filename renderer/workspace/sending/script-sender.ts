/*
 * Sends a script's words and media to one fan's chat through the creator's Fansly page, tells the
 * user how it went and books what went out. `send` checks the draft, waits for the creator's turn,
 * hands the payload to stageScriptInComposer, and then either announces the failure or records the
 * use with the service. Turns, booked message ids and the clipboard's notice are shared by all
 * sends of one sender; a second sender would know nothing of them. Sends and bookings run inside
 * session.finishFirst, which makes a logout wait for them.
 */
import type { StoreApi } from 'zustand/vanilla';
import { type MissingMedium, needsOpenChat } from '../../../shared/fansly/staging.ts';
import type { AppWindow } from '../../shell/app-window.ts';
import type { DiagnosticsEvent } from '../../shell/live/telemetry.ts';
import { type Front } from '../pages/front.ts';
import { partitionOf } from '../pages/partition.ts';
import { isSameChat } from '../pages/open-chat.ts';
import type { FanslyPages } from '../pages/pages.ts';
import type { OpenChat, ScriptDraft } from '../scripts/chat-scripts.ts';
import { fillFanName } from '../scripts/fan-name.ts';
import type { ScriptList } from '../scripts/script-list.ts';
import { normalizeScriptMediaRoles } from '../scripts/script-media.ts';
import { recordUse } from './record-use.ts';
import {
  failedStep,
  mayHaveArrived,
  sentMessageOf,
  stageText,
  stepsOf,
  wasRefused,
  type StageResult,
  type Wanted,
} from './stage-result.ts';
import { stageScriptInComposer, type ComposerPayload } from './staging.ts';
import { createScriptToast, type ScriptToast } from './toast.ts';

/** Each is long enough for the proof that the message arrived. A good send takes a small part of it. */
const WAIT_MS = { full: 45_000, quick: 20_000 };
/**
 * Ends nothing: a successful send that took longer is merely reported. The time spent waiting for
 * a turn counts too.
 */
const SLOW_MS = 2_000;

export interface ScriptSender {
  toast: ScriptToast;
  /** Sends to the chat that the draft was made for, whichever is open by then. `onStart` hears when nothing stands in the way any more. */
  sendScriptToOpenChat(chat: OpenChat, draft: ScriptDraft, onStart?: () => void): Promise<boolean>;
  /** Whether the creator's page still sends something, or is to send it next. */
  isSending(creatorId: number): boolean;
}

interface SenderNeeds {
  pages: FanslyPages;
  front: StoreApi<Front>;
  scripts: Pick<ScriptList, 'reload'>;
}

export function createScriptSender(app: AppWindow, { pages, front, scripts }: SenderNeeds): ScriptSender {
  const { environment, navigation, report, service, session, texts } = app;
  const { clock, bridge } = environment;
  const toast = createScriptToast(clock);
  /** A page sends one message at a time. What comes meanwhile waits for the end of the last one. */
  const turns = new Map<number, Promise<void>>();
  /** For a second click on the same, the page answers with the message that it has just sent. */
  const booked = new Set<string>();
  /** The failure that tells of a text on the clipboard. While it stands, no other text takes that one's place. */
  let copied = 0;

  /** Answers how to end it. */
  async function takeTurn(creatorId: number): Promise<() => void> {
    // The new turn is entered before the wait, so that a third send queues behind the second: with
    // A running, B waits for A and C for B.
    const before = turns.get(creatorId);
    let end = () => {};
    // The executor runs at once, so `end` is the real resolver before anybody can wait for this
    // turn.
    const turn = new Promise<void>((resolve) => (end = resolve));
    turns.set(creatorId, turn);
    await before;
    return () => {
      end();
      // If another send has queued up since, the entry is its own and must stay, or isSending
      // would answer false too early.
      if (turns.get(creatorId) === turn) turns.delete(creatorId);
    };
  }

  function tell(event: Omit<DiagnosticsEvent, 'category' | 'creatorId'>) {
    const creatorId = Number(navigation.state.getState().activeCreatorId) || undefined;
    report({
      ...event,
      category: 'scripts',
      creatorId,
      context: { feature: 'script_send', ...event.context },
    });
  }

  // Picks one notice for a result, and the order decides: first the reasons with a text of their
  // own, then missing media, then advice. Only words without media or price get as far as the
  // clipboard.
  async function announceStageResult(
    result: StageResult,
    { mediaWanted, priced }: Wanted,
    { chat, body }: { chat: OpenChat; body: string },
  ) {
    const text = texts().t(stageText(result, { mediaWanted, priced }));
    if (result.ok) return toast.show(about(chat, text));
    const fail = (text: string) => toast.fail(about(chat, text));
    const isFull = mediaWanted || priced;
    const reason = result.reason || 'stage_failed';
    // mediaCount is what the steps report as attached, not what was wanted: steps with 1, 2 and
    // nothing give 3.
    tell({
      severity: isFull ? 'error' : 'warning',
      code: reason,
      message: `Script staging failed: ${reason}`,
      context: {
        reason,
        failedStep: failedStep(result),
        stageMode: isFull ? 'full' : 'quick',
        mediaCount: stepsOf(result).reduce((sum, { attached }) => sum + (Number(attached) || 0), 0),
        priced,
        creatorId: Number(navigation.state.getState().activeCreatorId) || null,
      },
    });
    if (reason === 'chat_changed') return fail(`${notOpen()} (${reason})`);
    // If something may have left all the same, this text would invite a second send. Such a result
    // goes on to adviceOn instead.
    if (reason === 'no_group_id' && !mayHaveArrived(result)) return fail(`${noChat()} (${reason})`);
    if (result.missingMedia?.length) return fail(missing(result.missingMedia));
    const advice = adviceOn(result);
    // For words alone the general text is left out, as it may speak of a copy on the clipboard and
    // none is made on this path.
    if (advice) return fail(isFull ? `${text} (${reason}) ${advice}` : `${advice} (${reason})`);
    if (isFull) return fail(`${text} (${reason})`);
    // The page sends nothing of this any more, so that it can't arrive twice.
    const isCopied = await copy(body);
    // scriptCopiedFallback promises a copy. When copy() answered false, the notice says instead
    // that the text is kept.
    const needsCopy = stageText(result, { mediaWanted, priced }) === 'scriptCopiedFallback';
    const told = wasRefused(result) ? refused() : needsCopy && !isCopied ? kept() : text;
    const failure = fail(`${told} (${reason})`);
    if (isCopied) copied = failure;
  }

  /** The browser refuses while the keyboard is in a Fansly page. */
  async function copy(body: string): Promise<boolean> {
    if (toast.failures.getState().some(({ id }) => id === copied)) return false;
    // The clipboard may be missing altogether. Then `done` is undefined and the answer false, the
    // same as for a write that is rejected.
    const { clipboard } = navigator as Partial<Navigator>;
    const done = clipboard?.writeText(body).then(
      () => true,
      () => false,
    );
    return (await done) ?? false;
  }

  /** Several may be on their way at once, so each notice begins with the fan whom it is about. Names aren't unique. */
  const about = ({ fan }: OpenChat, text: string) =>
    `${[fan.name, fan.handle].filter(Boolean).join(' ') || texts().say('This fan', 'Kunden')}: ${text}`;

  const notOpen = () =>
    texts().say(
      'Nothing was sent: this message needs its chat to stay open until it has left.',
      'Inget skickades: det här meddelandet kräver att chatten är öppen tills det har skickats.',
    );

  const noChat = () =>
    texts().say(
      'Nothing was sent: open a chat in Fansly first, then try again.',
      'Inget skickades: öppna först en chatt i Fansly och försök sedan igen.',
    );

  function missing(media: MissingMedium[]) {
    const names = media.map(({ title }) => `“${title}”`).join(', ');
    return texts().say(
      `Nothing was sent: Fansly doesn't have ${names} for this creator. Choose other media in the script.`,
      `Inget skickades: Fansly har inte ${names} hos den här modellen. Välj annan media i scriptet.`,
    );
  }

  const refused = () =>
    texts().say(
      'Not sent: Fansly refused the message. Your text is kept. Try again in a moment.',
      'Inte skickat: Fansly nekade meddelandet. Din text finns kvar. Försök igen om en stund.',
    );

  const kept = () =>
    texts().say(
      'Not sent. Your text is kept: choose the script again in this chat.',
      'Inte skickat. Din text finns kvar: välj scriptet igen i den här chatten.',
    );

  /** What to do about a failure, where the usual advice would be wrong. */
  function adviceOn(result: StageResult): string {
    const { say } = texts();
    // Comes before any reason, because a user who simply tries again could send the message twice.
    if (mayHaveArrived(result))
      return say(
        'The message may have arrived. Look in the chat before you send it again.',
        'Meddelandet kan ha kommit fram. Titta i chatten innan du skickar det igen.',
      );
    if (result.reason === 'media_left_in_composer')
      return say(
        'Nothing was sent: remove the media that is attached in the Fansly chat first.',
        'Inget skickades: ta först bort median som är bifogad i Fansly-chatten.',
      );
    return '';
  }

  return {
    toast,
    // Counts the waiting as well as the running. An interrupted send has given up its turn and no
    // longer counts, though it is still being looked for.
    isSending: (creatorId) => turns.has(creatorId),
    sendScriptToOpenChat: (...message) => session.finishFirst(send(...message)),
  };

  // True as soon as the page's result is good; the booking may still be going on then.
  async function send(...[chat, draft, onStart]: Parameters<ScriptSender['sendScriptToOpenChat']>) {
    const startedAt = clock.millis();
    const fail = (text: string) => toast.fail(about(chat, text));
    const body = fillFanName(draft.body.trim(), chat.fan);
    // Words are required even where there is media.
    if (!body) {
      fail(texts().t('scriptSendFailed'));
      return false;
    }
    const priceCents = Math.max(0, draft.priceCents);
    // Has to come before the split, since roles depend on the price: a single preview in a script
    // for 1500 becomes the paid medium.
    const mediaItems = normalizeScriptMediaRoles(draft.media, priceCents);
    const paidMedia = mediaItems.filter(({ role }) => role !== 'preview');
    const wanted = { mediaWanted: mediaItems.length > 0, priced: priceCents > 0 };
    const facts = { priced: wanted.priced, mediaCount: mediaItems.length };
    // One of the four ids is enough. A single item without any, such as { title: 'lost' }, holds
    // back the whole message.
    const isUnknown = (item: (typeof mediaItems)[number]) =>
      !(item.account_media_id || item.fansly_media_id || item.media_id || item.vault_item_id);
    if (mediaItems.some(isUnknown) || (wanted.priced && paidMedia.length === 0)) {
      tell({
        severity: 'warning',
        code: 'script_media_reference_missing',
        message: 'A script contains media that is not linked to the Fansly Vault.',
        context: { reason: 'missing_vault_media', ...facts },
      });
      // A price with nothing but previews gets the first text as well; the second is for a script
      // without any media.
      fail(
        mediaItems.length > 0
          ? texts().t('scriptMissingVaultMedia')
          : texts().say(
              'This script has a price but no media. Select the media to sell, or set the price to 0.',
              'Det här scriptet har ett pris men ingen media. Välj median som ska säljas eller sätt priset till 0.',
            ),
      );
      return false;
    }
    const { creatorId, groupId } = chat;
    const previewMedia = mediaItems.filter(({ role }) => role === 'preview');
    // True, for example, for paid media with a free preview beside it. Words, or paid media alone,
    // go out whichever chat is open.
    const staysOpen = needsOpenChat({ priceCents, paidMedia, previewMedia }, { groupId });
    if (staysOpen && !isSameChat(chat, front.getState().chat)) {
      fail(notOpen());
      return false;
    }

    const isFull = wanted.mediaWanted || wanted.priced;
    const payload: ComposerPayload = {
      text: body,
      priceCents,
      paidMedia,
      previewMedia,
      composerRect: pages.states.getState()[creatorId]?.composerRect ?? null,
      stageMode: isFull ? 'full' : 'quick',
    };
    // Comes after all the checks, so a caller that lets go of the draft here doesn't lose one that
    // was turned down.
    onStart?.();
    // Does nothing until a turn is taken, so that `finally` can call it even when an earlier step
    // throws.
    let endTurn = () => {};
    const underWay = texts().t(isFull ? 'scriptPpvStaging' : 'scriptSending');
    const stay = staysOpen
      ? texts().say(' Stay in this chat until it has left.', ' Stanna i chatten tills det har skickats.')
      : '';
    let release = toast.hold(about(chat, underWay + stay), { asks: staysOpen });
    try {
      const place = {
        creatorId,
        partition: partitionOf(app, creatorId),
        element: pages.element(creatorId),
        // A question and not a value, as the user may go elsewhere while the send waits or runs.
        isInFront: () => front.getState().creatorId === creatorId,
        chat: { groupId, handle: chat.fan.handle },
      };
      // The time limit is handed over only after this, so waiting in the queue takes nothing from
      // it.
      endTurn = await takeTurn(creatorId);
      // From here on the message is only looked for and not sent again, so the page is free for
      // the next send.
      const onInterrupted = () => {
        endTurn();
        release();
        release = toast.hold(
          about(
            chat,
            texts().say(
              'The Fansly page was interrupted. Looking whether the message arrived...',
              'Fansly-sidan avbröts. Ser efter om meddelandet kom fram...',
            ),
          ),
        );
      };
      const result = await stageScriptInComposer({ clock, bridge, onInterrupted }, place, payload, {
        maxWaitMs: WAIT_MS[payload.stageMode],
      });
      // Ends the held notice first, which could otherwise stay in front of the outcome.
      release();
      if (!result.ok) {
        await announceStageResult(result, wanted, { chat, body });
        return false;
      }
      const durationMs = Math.round(clock.millis() - startedAt);
      if (durationMs > SLOW_MS) {
        tell({
          severity: 'warning',
          code: 'script_send_slow',
          message: 'A confirmed script send exceeded the two-second performance target.',
          context: { durationMs, ...facts },
        });
      }
      await announceStageResult(result, wanted, { chat, body });
      // What didn't go out is not on offer either.
      const sent = result.partial ? { priceCents: 0, mediaItems: [] } : { priceCents, mediaItems };
      // The page may have learnt more of this fan meanwhile, but another chat's fan is none of it.
      const { chat: open } = front.getState();
      // The account id matters: without it recordUse books the offer but not the message.
      const known = !chat.fan.accountId && open && isSameChat(chat, open) ? open : chat;
      const use = { script: draft.script, chat: known, body, ...sent };
      const message = sentMessageOf(result);
      // A good send for the user, but not a second offer. Results without a message id can't be
      // compared and are booked each time.
      if (message && booked.has(message.messageId)) return true;
      // Noted before the request leaves, so that a send which ends meanwhile with the same id
      // finds it.
      if (message) booked.add(message.messageId);
      const book = async () => {
        // False means that nobody is signed in. The whole booking then runs again after the next
        // sign-in.
        if (await recordUse(service, use, message)) await scripts.reload();
        else session.onceResumed(() => void session.finishFirst(book()).catch(() => undefined));
      };
      // Not waited for: the message has left, and a booking that fails must not make the answer
      // false.
      void session.finishFirst(book()).catch(() => undefined);
      return true;
    } catch (error) {
      tell({
        severity: 'error',
        code: 'script_send_exception',
        message: 'Unexpected error while preparing a script.',
        context: { reason: (error as Error).name || 'exception', ...facts },
      });
      fail(texts().t('scriptSendFailed'));
      return false;
    } finally {
      // Either may have been called already. `release` is by now the one of the latest notice,
      // also after an interruption.
      endTurn();
      release();
    }
  }
}
