/**
 * What the window knows of one creator's Fansly page. It hears of it in layers: the script in the page tells the most,
 * the window's own probe a little, the load of a page only its address. Each covers what it can see and no more.
 */
import type { WebviewSnapshot } from '../../../shared/fansly/host-messages.ts';

export type PageReading = Partial<Omit<WebviewSnapshot, 'unreadSource'>> & {
  url?: string;
  title?: string;
  /** Where the count was read; "inbox" when the page doesn't say. */
  unreadSource?: string;
};

export interface PageState extends PageReading {
  /** When the last reading was taken. */
  sentAt?: string;
  /** Where the page went or was sent last. Readings follow a little later. */
  address?: string;
}

/** Lays a reading over what was known. A count that it didn't observe stays as it was. */
export function mergeFanslySnapshot(
  previous: PageState = {},
  snapshot: PageReading = {},
  sentAt: string = new Date().toISOString(),
): PageState {
  const merged: PageState = { ...previous, ...snapshot, sentAt };
  if ('unreadObserved' in snapshot) {
    const observed = isObserved(snapshot.unreadObserved, snapshot.unreadCount);
    merged.unreadObserved = observed;
    merged.unreadCount = observed ? snapshot.unreadCount : (previous.unreadCount ?? 0);
    merged.unreadSource = observed ? snapshot.unreadSource || 'inbox' : (previous.unreadSource ?? '');
  }
  if ('onlineObserved' in snapshot) {
    const observed = isObserved(snapshot.onlineObserved, snapshot.onlineCount);
    const fans = Array.isArray(snapshot.onlineFans) ? snapshot.onlineFans : [];
    merged.onlineObserved = observed;
    merged.onlineCount = observed ? snapshot.onlineCount : (previous.onlineCount ?? 0);
    merged.onlineFans = observed ? fans : (previous.onlineFans ?? []);
  }
  return merged;
}

const isObserved = (observed: unknown, count: unknown) =>
  observed === true && typeof count === 'number' && Number.isFinite(count) && count >= 0;

/** What the probe reads. It sees no unread chats, and of the fan only the name in the composer. */
export type ProbeReading = Pick<
  Required<PageReading>,
  | 'url'
  | 'title'
  | 'isMessagesView'
  | 'isChatOpen'
  | 'hasComposer'
  | 'composerLabel'
  | 'composerRect'
  | 'activeChatHandle'
  | 'onlineCount'
  | 'onlineObserved'
  | 'loggedInHint'
>;

/** Lays the probe's reading over the state. Whom the page's script has named stays named while their chat is open. */
export function mergeProbe(previous: PageState, reading: ProbeReading, sentAt: string): PageState {
  const { activeChatHandle: handle, onlineCount, onlineObserved, ...seen } = reading;
  // The probe has no names, which the script may have read with the same count.
  const online = onlineObserved
    ? {
        onlineCount,
        onlineObserved,
        onlineFans: onlineCount === previous.onlineCount ? previous.onlineFans : [],
      }
    : { onlineObserved };
  const fan = isKnownChat(previous, reading)
    ? {}
    : {
        activeChatHandle: handle,
        activeChatName: handle,
        activeChatAccountId: '',
        activeChatGroupId: chatGroupIn(reading.url),
        activeChatAvatarUrl: '',
        activeChatIdentityVerified: false,
      };
  return mergeFanslySnapshot(previous, { ...seen, ...online, ...fan }, sentAt);
}

function isKnownChat(known: PageState, { url, activeChatHandle }: ProbeReading): boolean {
  if (chatGroupIn(url) !== (known.activeChatGroupId || chatGroupIn(known.url))) return false;
  if (chatGroupIn(url) || !activeChatHandle) return true;
  const names = [known.activeChatHandle, known.activeChatName].map(handleKey);
  return names.includes(handleKey(activeChatHandle));
}

/** A handle as it is compared. */
export const handleKey = (handle: unknown): string =>
  (typeof handle === 'string' ? handle : '').trim().replace(/^@/, '').toLowerCase();

/** The message group that a Fansly address names; empty when it names none. */
export const chatGroupIn = (address = ''): string => /\/messages\/(\d+)/i.exec(address)?.[1] ?? '';

/** How the page is, in one line. English in both languages. */
export function pageStatusLine(state: PageState | undefined): string {
  if (!state?.sentAt) return 'Not loaded';
  const { loggedInHint, title, unreadCount = 0 } = state;
  const parts = [loggedInHint ? 'Fansly loaded' : 'Waiting for login/chat', title || 'Fansly'];
  return [...parts, ...(unreadCount > 0 ? [`${unreadCount} unread`] : [])].join(' · ');
}

/** The unread chats of all creators. */
export const unreadTotal = (states: Readonly<Record<number, PageState>>): number =>
  Object.values(states).reduce((sum, { unreadCount = 0 }) => sum + unreadCount, 0);
