/** Which fans can be seen, and beside which element each one's badge goes. Reads the page and never changes it. */
import type { ChatIdentities } from '../chat/identities.ts';
import type { FanIdentity } from '../chat/messaging-groups.ts';
import type { OpenChat } from '../chat/open-chat.ts';
import type { PageView } from '../readers/page-view.ts';
import {
  bestLabel,
  fanSpendIdentityKeys,
  findFanSpendLabel,
  textWithoutFanSpendTag,
  type Label,
  type Placement,
} from './labels.ts';

const FAN_SPEND_TAG_VISIBLE_LIMIT = 8;
/** With fewer fans found by their links, the rows' texts are searched too. */
const ENOUGH_LINKS = 4;
const LINKS = "a[href], [role='link'], [data-href], [data-url]";
const ROWS = "a, button, [role='link'], [role='listitem']";
const HEADERS = "header, [role='banner'], a[href], [role='link']";
const HEADER_LABELS = "strong, b, [class*='name' i], [class*='username' i], span";

export interface BadgeTarget {
  identity: FanIdentity;
  label: Element;
  placement: Placement;
}

type Identities = Pick<ChatIdentities, 'get' | 'all'>;

/** The message group that an element or one of its ancestors leads to. */
export function messageGroupIdFromNode(element: Element): string {
  let node: Element | null = element;
  for (let level = 0; node && level <= 5; level++, node = node.parentElement) {
    for (const name of ['href', 'data-href', 'data-url']) {
      const address = node.getAttribute(name) ?? '';
      const group =
        /\/(?:messages?|chats?)\/(\d{6,40})(?=[/?#]|$)/i.exec(address) ??
        /[?&]groupId=(\d{6,40})(?=&|$)/i.exec(address);
      if (group) return group[1]!;
    }
  }
  return '';
}

export function visibleConversationTagTargets(view: PageView, identities: Identities): BadgeTarget[] {
  const { width, height } = view.viewport;
  const targets = new Map<string, BadgeTarget>();
  const isFull = () => targets.size >= FAN_SPEND_TAG_VISIBLE_LIMIT;
  const add = (row: Element, identity: FanIdentity) => {
    const label = findFanSpendLabel(row, identity, 'list');
    if (label) targets.set(identity.accountId, { identity, label: label.element, placement: 'list' });
  };

  for (const link of view.find(LINKS)) {
    if (isFull()) break;
    const identity = identities.get(messageGroupIdFromNode(link));
    if (!identity?.verified || targets.has(identity.accountId)) continue;
    const box = link.getBoundingClientRect();
    const isRow = box.width >= 120 && box.height >= 28 && box.height <= 170 && box.left <= 0.7 * width;
    if (isRow && box.bottom >= 100 && box.top <= height) add(link, identity);
  }
  if (targets.size >= ENOUGH_LINKS) return [...targets.values()];

  const candidates = [...identities.all()]
    .filter(({ verified, accountId }) => verified && !targets.has(accountId))
    .map((identity) => ({ identity, keys: fanSpendIdentityKeys(identity) }))
    .filter(({ keys }) => keys.length > 0)
    .sort((a, b) => longest(b.keys) - longest(a.keys));
  for (const row of view.find(ROWS)) {
    if (isFull()) break;
    const box = row.getBoundingClientRect();
    const isRow = box.width >= 180 && box.height >= 36 && box.height <= 150 && box.left <= 0.7 * width;
    if (!isRow || box.top < 105 || box.bottom > height + 6) continue;
    const text = textWithoutFanSpendTag(row).replace(/^@/, '').toLowerCase();
    const found = candidates.find(({ keys }) => keys.some((key) => names(text, key)))?.identity;
    if (found && !targets.has(found.accountId)) add(row, found);
  }
  return [...targets.values()];
}

const longest = (keys: readonly string[]) => Math.max(...keys.map(({ length }) => length));

const names = (text: string, key: string) =>
  key.length >= 4
    ? text.includes(key)
    : text === key || text.startsWith(`${key} `) || text.includes(`@${key}`);

export function activeConversationTagTarget(
  view: PageView,
  identities: Identities,
  openChat: OpenChat,
): BadgeTarget | null {
  const identity = view.composer ? identities.get(openChat.resolveActiveGroupId()) : undefined;
  if (!identity?.verified) return null;
  const { width, height } = view.viewport;
  const inHeader = view
    .find(HEADERS)
    .filter((root) => {
      const box = root.getBoundingClientRect();
      const isHigh = box.top >= 35 && box.top <= Math.min(235, 0.36 * height);
      return isHigh && box.width >= 40 && box.height >= 18 && box.left >= 0.35 * width;
    })
    .map((root) => findFanSpendLabel(root, identity, 'header'))
    .filter((label): label is Label => label !== null)
    .reduce<Label | null>((best, label) => (best && best.score >= label.score ? best : label), null);
  const found = inHeader ?? bestLabel(view.find(HEADER_LABELS), identity, 'header');
  return found && { identity, label: found.element, placement: 'header' };
}
