/** Who a link to a profile leads to. Accounts are known by their number alone: names and handles change. */
import { fanslySite } from './site.ts';

/** Runs of white space become one blank, and the text has at most `max` characters. */
export const cleanIdentity = (value: unknown, max = 180): string =>
  (typeof value === 'string' || typeof value === 'number' ? String(value) : '')
    .replace(/\s+/g, ' ')
    .trim()
    .slice(0, max);

/** An account's number as text; empty for anything else. */
export function normalizeFanslyAccountId(value: unknown): string {
  const id = cleanIdentity(value, 40);
  return /^\d{8,30}$/.test(id) ? id : '';
}

export function fanslyAccountIdFromProfileHref(href: string): string {
  const web = new URL(fanslySite.webOrigin);
  const text = href.trim();
  const bare = [`${web.host}/`, `www.${web.host}/`].some((start) => text.toLowerCase().startsWith(start));
  const address = URL.parse(bare ? `https://${text}` : text, web.origin);
  if (address?.protocol !== 'https:') return '';
  if (address.hostname !== web.hostname && !address.hostname.endsWith(`.${web.hostname}`)) return '';
  return /^\/user(\d{8,30})\/?$/i.exec(address.pathname)?.[1] ?? '';
}

/** A link on a chat's page that may lead to the fan. */
export interface ProfileLinkCandidate {
  href: string;
  label: string;
  avatarUrl: string;
  inChatArea: boolean;
  inHeader: boolean;
  matchesExpected: boolean;
}

export interface ProfileLink extends ProfileLinkCandidate {
  accountId: string;
  score: number;
  count: number;
}

/** The link to the fan of the open chat. One in the chat's header counts more than any name. */
export function selectFanslyProfileIdentityCandidate(
  candidates: readonly ProfileLinkCandidate[],
): ProfileLink | null {
  const links = candidates.flatMap((candidate) => {
    const accountId = fanslyAccountIdFromProfileHref(candidate.href);
    const { inChatArea, inHeader, matchesExpected } = candidate;
    const score = 1 + (inChatArea ? 3 : 0) + (inHeader ? 5 : 0) + (matchesExpected ? 4 : 0);
    return accountId ? [{ ...candidate, accountId, score, count: 0 }] : [];
  });
  const inArea = links.filter(({ inChatArea }) => inChatArea);
  const inBoth = inArea.filter(({ inHeader }) => inHeader);
  const pool = [inBoth, inArea, links].find(({ length }) => length > 0) ?? [];

  const accounts = new Map<string, ProfileLink>();
  for (const link of pool) {
    const known = accounts.get(link.accountId) ?? link;
    const best = link.score > known.score ? link : known;
    accounts.set(link.accountId, {
      ...best,
      label: best.label || known.label || link.label,
      avatarUrl: best.avatarUrl || known.avatarUrl || link.avatarUrl,
      count: known.count + 1,
    });
  }
  const [chosen] = [...accounts.values()].sort((a, b) => b.score - a.score || b.count - a.count);
  return chosen ?? null;
}
