/** What a Fansly page tells the app window that embeds it, on the channel `fansly:webview`. */
import type { RevenueTotals } from './revenue-totals.ts';

export const HOST_CHANNEL = 'fansly:webview';

/** What the window asks of a page for a fresh snapshot. */
export const SNAPSHOT_REQUEST = 'dovra-snapshot-request';

/** The window asks a page to show the chat with a fan. */
export const CHAT_REQUEST = 'dovra-chat-request';

export interface WantedChat {
  /** The fan's. */
  accountId: string;
  /** Empty while nobody has read the chat. */
  groupId: string;
}

export interface HostMessages {
  snapshot: WebviewSnapshot;
  /** An answer of Fansly's API that the bridge has asked for. `url` is the API's address. */
  'earnings-api': { url: string; payload: object };
  /** The end of a staging, whoever asked for it. */
  'stage-composer-result': { requestId: string; result: unknown };
}

export interface HostMessage<Type extends keyof HostMessages = keyof HostMessages> {
  type: Type;
  payload: { url: string; title: string } & HostMessages[Type];
  sentAt: string;
}

/** What the page shows at present. */
export interface WebviewSnapshot {
  heading: string;
  handle: string;
  avatarUrl: string | null;
  unreadCount: number;
  /** False when the count is unknown. */
  unreadObserved: boolean;
  unreadSource: UnreadSource | '';
  profileHandle: string;
  profileLooksLoaded: boolean;
  followersCount: number;
  subscribersCount: number;
  onlineCount: number;
  onlineFans: { name: string }[];
  /** False when the count is unknown. */
  onlineObserved: boolean;
  /** Absent outside the messages. */
  hasComposer?: boolean;
  composerLabel?: string;
  activeChatGroupId: string;
  activeChatAccountId: string;
  activeChatHandle: string;
  activeChatName: string;
  activeChatAvatarUrl: string;
  activeChatIdentityVerified: boolean;
  isMessagesView: boolean;
  /** Whether a fan's chat is open, and not just the list of chats. */
  isChatOpen: boolean;
  composerRect: ComposerBox | null;
  loggedInHint: boolean;
  requiresLogin: boolean;
  verifiedLoggedIn: boolean;
  visibleRevenue: VisibleRevenueSnapshot | null;
}

export type UnreadSource =
  'mark-as-read' | 'message-navigation-badge' | 'inbox-badge' | 'title' | 'unread-rows' | 'mark-read-empty';

/** Whole pixels of the page's viewport. */
export interface ComposerBox {
  left: number;
  top: number;
  bottom: number;
  width: number;
  height: number;
  viewportWidth: number;
  viewportHeight: number;
}

/** The current month's revenue, as the creator's earnings page shows it. */
export interface VisibleRevenueSnapshot {
  ok: true;
  capturedAt: string;
  pageUrl: string;
  profileHandle: string;
  currency: 'USD';
  /** The month's first day. */
  day: string;
  mode: 'absolute';
  source: 'earnings-dom';
  hasExplicitTotal: true;
  /** In dollars. */
  totals: RevenueTotals;
  extractedFromBody: { hasNumericSignals: boolean; hasRevenueKeywords: boolean };
}
