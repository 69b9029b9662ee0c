/** The fan of the open chat, as a link to their profile tells it. */
import { isRealName } from '../../shared/fansly/fan-name.ts';
import {
  cleanIdentity,
  fanslyAccountIdFromProfileHref,
  selectFanslyProfileIdentityCandidate,
  type ProfileLink,
  type ProfileLinkCandidate,
} from '../../shared/fansly/profile-links.ts';
import { textBesideBadges } from '../badges/labels.ts';
import { viewportOf } from '../dom/boxes.ts';
import { collectDeepNodes } from '../dom/deep-nodes.ts';
import { cleanText, comparable } from '../dom/texts.ts';
import { withAtSign, type SeenFan } from './messaging-groups.ts';

/** What the page says about the open chat's fan, without proof. */
export interface ChatNames {
  activeChatHandle?: string;
  activeChatName?: string;
}

const ADDRESSES = ['href', 'data-href', 'data-url'];
const PROFILE_LINKS = ADDRESSES.map((name) => `[${name}*="/user" i]`).join();

/** Where the links are looked for: in a document, or in what a snapshot has seen of it. */
interface Sight {
  readonly document: Document;
  find(selector: string): readonly Element[];
}

function visibleProfileLinks(
  sight: Sight,
  { activeChatHandle = '', activeChatName = '' }: ChatNames = {},
): ProfileLinkCandidate[] {
  const { width, height } = viewportOf(sight.document);
  const expected = [activeChatHandle, activeChatName].map(comparable).filter(Boolean);

  return sight.find(PROFILE_LINKS).flatMap((node) => {
    const href = ADDRESSES.map((name) => node.getAttribute(name) ?? '').find(fanslyAccountIdFromProfileHref);
    const box = node.getBoundingClientRect();
    if (!href || box.width < 1 || box.height < 1 || box.bottom < 0 || box.top > height) return [];
    const label = cleanText(`${textBesideBadges(node)} ${node.getAttribute('aria-label') ?? ''}`);
    const name = comparable(label);
    const image = node.querySelector('img');
    return {
      href,
      label,
      avatarUrl: image?.currentSrc || image?.src || '',
      inChatArea: box.left >= width / 4,
      inHeader: box.top >= 55 && box.top <= Math.min(300, height * 0.4),
      matchesExpected:
        name !== '' && expected.some((wanted) => name.includes(wanted) || wanted.includes(name)),
    };
  });
}

/** The link in the open chat's own header, and no other. */
export function headerProfileLink(document: Document): ProfileLink | null {
  const find = (selector: string) => collectDeepNodes(selector, document);
  const links = visibleProfileLinks({ document, find }).filter(
    ({ inChatArea, inHeader }) => inChatArea && inHeader,
  );
  return selectFanslyProfileIdentityCandidate(links);
}

/** `isCreator` knows the creator's own account, to which menus lead. */
export function visibleChatProfileIdentity(
  sight: Sight,
  groupId: string,
  chat: ChatNames,
  isCreator: (accountId: string) => boolean,
): SeenFan | null {
  if (!groupId) return null;
  // Outside the header a link may lead to anybody, such as whom a message tells of.
  const links = visibleProfileLinks(sight, chat).filter(
    ({ href, inChatArea, inHeader, matchesExpected }) =>
      ((inChatArea && inHeader) || matchesExpected) && !isCreator(fanslyAccountIdFromProfileHref(href)),
  );
  const link = selectFanslyProfileIdentityCandidate(links);
  if (!link) return null;
  // A word without an "@" may be the display name, so it is the last resort.
  const named = /@[\w.-]{2,40}/.exec(link.label)?.[0];
  const word = cleanIdentity(/[\w.-]{2,}/.exec(link.label)?.[0], 40);
  const handle = withAtSign(named || chat.activeChatHandle || word);
  // The message field often gives the handle alone.
  const names = [chat.activeChatName ?? '', cleanText(link.label.replace(named ?? '', ''))];
  return {
    groupId,
    accountId: link.accountId,
    handle,
    displayName: names.find((name) => isRealName(name, handle)) ?? handle,
    avatarUrl: /^https:\/\//i.test(link.avatarUrl) ? link.avatarUrl : '',
    verified: true,
    source: 'visible-fansly-profile-link',
  };
}
