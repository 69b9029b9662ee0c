/** Whether the page shows messages, and whom the open chat is with, as far as its text tells. */
import type { ComposerBox } from '../../shared/fansly/host-messages.ts';
import { textBesideBadges } from '../badges/labels.ts';
import { cleanText } from '../dom/texts.ts';
import type { PageView } from './page-view.ts';

/**
 * Outside the messages this is an empty object, so that "not a chat page" differs from "a chat
 * page without a message field", which is `hasComposer: false` and nothing more. The name and the
 * handle are set together or not at all, but the handle may be an empty string when the header
 * gives only a name.
 */
export interface ChatContext {
  /** Absent outside the messages. */
  hasComposer?: boolean;
  composerLabel?: string;
  activeChatHandle?: string;
  activeChatName?: string;
}

const NAME = String.raw`[\w.-]{2,40}`;
/** In a placeholder the word after "message" is the fan's name; anywhere else it may be any word of a sentence. */
const PLACEHOLDER_NAME = new RegExp(String.raw`\bmessage\s+@?(${NAME})(?![\w-])`, 'i');
const NAMED_FAN = new RegExp(String.raw`\bmessage\s+@(${NAME})(?![\w-])`, 'i');
const MESSAGE_TO_ANY = new RegExp(String.raw`\bmessage\s*@?\s*${NAME}(?![\w-])`, 'i');
const HANDLE = new RegExp(`@${NAME}`);
const HEADER = 'header, h1, h2, h3, strong, a, button, div, span';
const NO_NAME = /fansly|messages|search|mark as read|online fans|notifications|subscribers|followers/i;

/**
 * One sign of three is enough: the path, two kinds of words together in the page's text, or an
 * invitation to write in the message field. The field comes last, so it is looked up only when the
 * first two fail.
 */
export function isMessagesView(view: PageView): boolean {
  const { text, document } = view;
  return (
    /\/(messages?|chats?|inbox)(\/|$)/i.test(document.location.pathname) ||
    (/search conversations/i.test(text) &&
      /message\s*@|fan insights|mark as read|subscribers|unread/i.test(text)) ||
    MESSAGE_TO_ANY.test(cleanText(`${composerNames(view)} ${view.composer?.textContent ?? ''}`))
  );
}

const composerNames = ({ composer }: PageView) =>
  ['placeholder', 'aria-label'].map((name) => composer?.getAttribute(name) ?? '').join(' ');

function composerChatContext(view: PageView): ChatContext {
  const { composer, text } = view;
  const invitation = NAMED_FAN.exec(text)?.[0];
  if (!composer && !invitation) return { hasComposer: false };
  const names = composerNames(view);
  const label = cleanText(`${names} ${composer?.textContent ?? ''} ${invitation ?? ''}`);
  // The looser pattern sees only the field's attributes. The label also holds what is typed in the
  // field, where "message me" would make a fan called "me", so there the @ is required.
  const name = (PLACEHOLDER_NAME.exec(cleanText(names)) ?? NAMED_FAN.exec(label))?.[1];
  const known = name && { activeChatHandle: `@${name}`, activeChatName: `@${name}` };
  return { hasComposer: true, composerLabel: label, ...known };
}

export function activeChatContext(view: PageView): ChatContext {
  if (!isMessagesView(view)) return {};
  const context = composerChatContext(view);
  if (context.activeChatName) return context;
  const header = chatHeader(view);
  const handle = HANDLE.exec(header)?.[0] ?? '';
  const name = cleanText(header.replace(new RegExp(HANDLE, 'g'), '').replace(/Active Now/i, ''));
  return name || handle ? { ...context, activeChatName: name || handle, activeChatHandle: handle } : context;
}

/** The text at the chat's top that looks most like a fan's name. */
export function chatHeader({ onScreen, viewport: { width, height } }: PageView): string {
  const candidates = onScreen.flatMap(({ node, box: { top, left } }) => {
    // On a screen of 1280 by 800 the band runs from 70 to 260 down and from about 410 to 1126
    // across, which leaves out lists at the left edge.
    if (top < 70 || top > Math.min(height * 0.38, 260)) return [];
    if (left < width * 0.32 || left > width * 0.88 || !node.matches(HEADER)) return [];
    const raw = `${textBesideBadges(node)} ${node.getAttribute('aria-label') ?? ''}`;
    const text = cleanText(raw);
    if (text.length < 2 || text.length > 90 || NO_NAME.test(text)) return [];
    // A handle is worth 5 and outweighs the other two signs together, which make 3. Among equals
    // the highest element wins, then the leftmost.
    const score =
      (HANDLE.test(text) ? 5 : 0) + (/active now|gallery/i.test(raw) ? 2 : 0) + (left > width * 0.45 ? 1 : 0);
    return { text, score, top, left };
  });
  candidates.sort((a, b) => b.score - a.score || a.top - b.top || a.left - b.left);
  return candidates[0]?.text ?? '';
}

export function composerRectSnapshot({ composer, viewport }: PageView): ComposerBox | null {
  if (!composer) return null;
  const { left, top, bottom, width, height } = composer.getBoundingClientRect();
  return {
    left: Math.round(left),
    top: Math.round(top),
    bottom: Math.round(bottom),
    width: Math.round(width),
    height: Math.round(height),
    viewportWidth: viewport.width,
    viewportHeight: viewport.height,
  };
}
