/** Whose page it is, and whether anybody is signed in. */
import { extractProfileCounts, profileHandleIn } from '../../shared/fansly/profile-text.ts';
import { cleanText } from '../dom/texts.ts';
import type { PageView } from './page-view.ts';

export interface ProfileIdentity {
  profileHandle: string;
  profileLooksLoaded: boolean;
  followersCount: number;
  subscribersCount: number;
}

export interface FanslyAuth {
  requiresLogin: boolean;
  verifiedLoggedIn: boolean;
}

/**
 * At most six digits, with no letter or further digit behind them: "#1234567" is no rank.
 */
const RANK = /#\d{1,6}\b/;
const BALANCE = /\$\s?\d/;
const AREAS =
  /\b(profile|subscriptions|media vault|messages|notifications|creator hub|payments|leaderboard)\b/i;
const COLLECTIONS = /\b(media collection|bookmarks)\b/i;
const ACCOUNT_WORDS = /\b(likes|followers|subscribers)\b/i;
const HELP_WORDS = /\b(lists|contact support|help center)\b/i;
const FEED_WORDS = /\b(for you|subscribed|made for you|followers|subscribers|likes)\b/i;

export function profileIdentitySnapshot({ text }: PageView): ProfileIdentity {
  const cleaned = cleanText(text);
  const profileHandle = profileHandleIn(cleaned);
  // Words such as "likes" prove little alone, so they count as a loaded profile only beside a
  // handle, a balance, a rank or a collection.
  const isKnown = profileHandle !== '' || [BALANCE, RANK, COLLECTIONS].some((sign) => sign.test(cleaned));
  return {
    profileHandle,
    profileLooksLoaded: AREAS.test(cleaned) || (ACCOUNT_WORDS.test(cleaned) && isKnown),
    ...extractProfileCounts(cleaned),
  };
}

function isFanslyAuthPath(url: string): boolean {
  // The word must fill the first part of the path: "/login/x" fits, "/authors" doesn't. An address
  // that can't be parsed gives an empty path and so false.
  return /^\/(login|signup|register|auth)(\/|$)/i.test(URL.parse(url)?.pathname ?? '');
}

const hasFanslyLoggedInNavigation = (view: PageView): boolean =>
  view.find('[href*="/messages"], [href*="/notifications"], [href*="/home"], nav a, [class*="nav" i] a')
    .length > 0;

/** What only a signed-in creator's page shows: a rank and a balance, or one of them beside the navigation. */
function hasFanslyAccountChrome(view: PageView): boolean {
  const { text } = view;
  const hasRank = RANK.test(text);
  const hasBalance = BALANCE.test(text);
  // With both signs in the text the navigation isn't searched; with neither, links alone never
  // suffice.
  return hasRank && hasBalance ? true : (hasRank || hasBalance) && hasFanslyLoggedInNavigation(view);
}

const showsLoginForm = (text: string) => /username or email/i.test(text) && /password/i.test(text);

export function fanslyAuthSnapshot(view: PageView, profile: ProfileIdentity): FanslyAuth {
  const hasChrome = hasFanslyAccountChrome(view);
  // A login address counts whatever the page shows, while a login form counts only without the
  // signs of an account. As `requiresLogin` rules out `verifiedLoggedIn`, the two are never true
  // together.
  const requiresLogin =
    isFanslyAuthPath(view.document.location.href) || (showsLoginForm(view.text) && !hasChrome);
  const isStrong = profile.profileHandle !== '' && (hasChrome || profile.profileLooksLoaded);
  return {
    requiresLogin,
    verifiedLoggedIn: !requiresLogin && (hasChrome || (isStrong && loggedInHint(view))),
  };
}

/** A loose sign that somebody is signed in. */
export function loggedInHint(view: PageView): boolean {
  const { text } = view;
  // The order decides: signs of an account outweigh a login form, and the form is ruled out before
  // text fields and links are taken as signs.
  if (hasFanslyAccountChrome(view)) return true;
  if (showsLoginForm(text)) return false;
  if (view.composer || view.find('[contenteditable="true"], [role="textbox"], textarea').length > 0)
    return true;
  const areas = ['messages', 'notifications', 'subscriptions', 'payments', 'bookmarks'];
  if (view.find(areas.map((area) => `[href*="${area}"]`).join()).length > 0) return true;

  const hasHandle = profileHandleIn(text) !== '';
  const hasFigure = BALANCE.test(text) || RANK.test(text);
  const showsAccount = hasHandle || hasFigure || ACCOUNT_WORDS.test(text);
  // A balance or rank is enough by itself. "Followers" without a handle also needs a word such as
  // "messages" or "bookmarks", whereas a handle with "followers" passes by the last line.
  return (
    hasFigure ||
    (showsAccount && [AREAS, COLLECTIONS, HELP_WORDS].some((words) => words.test(text))) ||
    (hasHandle && FEED_WORDS.test(text))
  );
}
