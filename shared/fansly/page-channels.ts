/**
 * Everything that the shell and the script in a Fansly page say to each other: each channel and what it carries. The
 * shell checks what a page sends (desktop/fansly/page-channels.ts); the page trusts the shell.
 */
import type {
  FanEarningsRequest,
  HistoryScanRequest,
  OndiSendRequest,
  OndiSyncRequest,
} from '../desktop-bridge.ts';
import type { PagePurchaseSignal, PurchaseSignal } from './purchase-text.ts';
import type { StoredVault } from './vault.ts';

/**
 * The jobs that the shell has done in a page. It sends the job's fields and a `__requestId` on `request`; the page
 * answers once with `PageJobAnswer` on `answer`.
 */
export const pageJobs = {
  'session-check': { request: 'dovra-session-check-request', answer: 'dovra-internal-session-check-result' },
  'vault-sync': { request: 'dovra-vault-sync-request', answer: 'dovra-internal-vault-sync-result' },
  'fan-earnings': { request: 'dovra-fan-earnings-request', answer: 'dovra-internal-fan-earnings-result' },
  'sale-search': { request: 'dovra-sale-search-request', answer: 'dovra-internal-sale-search-result' },
  'fan-names': { request: 'dovra-fan-names-request', answer: 'dovra-internal-fan-names-result' },
  'revenue-lab-scan': {
    request: 'dovra-revenue-lab-scan-request',
    answer: 'dovra-internal-revenue-lab-scan-result',
  },
  'ondi-sync': { request: 'dovra-ondi-sync-request', answer: 'dovra-internal-ondi-sync-result' },
  'ondi-send': { request: 'dovra-ondi-send-request', answer: 'dovra-internal-ondi-send-result' },
  'stage-composer': { request: 'dovra-stage-composer', answer: 'dovra-internal-stage-result' },
  'stage-probe': { request: 'dovra-stage-probe-request', answer: 'dovra-internal-stage-probe-result' },
} as const;

export type PageJob = keyof typeof pageJobs;

/** A text that tells of a sale. */
export interface SaleSearchFields {
  text: string;
  amountCents: number;
  /** How long ago it was seen. */
  agoMs: number;
}

/** What each job is told. */
export interface PageJobFields {
  'session-check': object;
  'sale-search': SaleSearchFields;
  'fan-names': { accountIds: string[] };
  'vault-sync': { stored?: StoredVault };
  'fan-earnings': Omit<FanEarningsRequest, 'creatorId' | 'partition'>;
  'revenue-lab-scan': Omit<HistoryScanRequest, 'creatorId'>;
  'ondi-sync': Omit<OndiSyncRequest, 'creatorId'>;
  'ondi-send': Omit<OndiSendRequest, 'creatorId'>;
  /** The composer payload as the window made it. */
  'stage-composer': Readonly<Record<string, unknown>>;
  'stage-probe': Readonly<Record<string, unknown>>;
}

export interface PageJobAnswer {
  requestId: string;
  result: unknown;
}

/** A message that the page itself sends, seen on its way to Fansly and once more with Fansly's answer. */
export interface OwnMessage {
  /** The same both times. */
  id: number;
  groupId: string;
  content: string;
  /** `status` is 0 when none came, and `payload` null when it couldn't be read. */
  answer?: { status: number; payload: Readonly<Record<string, unknown>> | null };
}

/** The shell tells a page. */
export interface PagePushes {
  /** How the session's own pages sign their API requests, by lower-case name. */
  'dovra-fansly-api-headers': Readonly<Record<string, string>>;
  'dovra-own-message': OwnMessage;
  /** Whether the page's session is signed in to another account than its creator's. */
  'dovra-fansly-account': { isOthers: boolean };
  /** By how many milliseconds Fansly's clock is ahead of this machine's. */
  'dovra-fansly-clock': number;
  /**
   * Has the page read its newest notifications, since the shell could not read something itself, or with `before` the older
   * ones behind that number.
   */
  'dovra:purchase-probe': { before?: string };
  /** Fansly has told in which chat this was bought. The page reports it again with the chat's fan. */
  'dovra:purchase-buyer': PurchaseSignal & { chatGroupId: string };
}

/** A page tells the shell, and nothing comes back. */
export interface PageMessages extends Record<(typeof pageJobs)[PageJob]['answer'], PageJobAnswer> {
  'dovra:purchase-detected': PagePurchaseSignal;
}

export type PageRefusal = { ok: false; reason: string };

/** A page asks, the shell answers. A request that is not allowed is answered too, with a `PageRefusal`. */
export interface PageRequests {
  /** Whether the page's session is another's account. The token is the one in its storage; empty when nobody is signed in. */
  'fansly:account': { payload: { token: string }; answer: { isOthers: boolean } | PageRefusal };
  /** A real click at a point of the page's viewport. */
  'fansly:inject-click': {
    payload: { x: number; y: number };
    answer: { ok: true; x: number; y: number } | PageRefusal;
  };
}
