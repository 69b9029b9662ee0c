/** The newest messages of the creator's conversations, for the sales agent. Most of the time it costs one request. */
import { cleanIdentity, normalizeFanslyAccountId } from '../../shared/fansly/profile-links.ts';
import { firstText, recordOf, recordsOf, type FanslyRecord } from '../../shared/fansly/records.ts';
import {
  groupIdOf,
  MESSAGING_GROUPS_PATH,
  messagingPayloadAccounts,
  messagingPayloadGroups,
  messagingPayloadRows,
  normalizeMessagingIdentity,
  type FanIdentity,
} from '../chat/messaging-groups.ts';
import type { PageContext } from '../context.ts';
import type { Gateway } from '../gateway/gateway.ts';
import { joinRunning } from '../join-running.ts';
import { sideBySide } from '../side-by-side.ts';
import { messageAttachmentIds } from '../delivery/fansly-answers.ts';
import { clamp } from './clamp.ts';
import { messageTime, ondiInboxPageCoverage } from './inbox-coverage.ts';
import { describeFan, type ScannedFan } from './scanned-fan.ts';

/**
 * Each scan pages through the inbox, joins the pages into one entry per chat, and answers what it
 * can from the last message the inbox itself shows. A chat whose last message is the creator's
 * needs no more; one where the fan spoke last is answered from an earlier reading if that goes up
 * to the same message. A limited number of the rest are read message by message, and those
 * readings are kept for the next scan. Results and inbox pages are cached per page size, so the
 * same inbox object has to serve successive scans for any of this to save requests.
 */
const ONDI_CONVERSATION_RECENT_WINDOW_MS = 86_400_000;
const ONDI_CONVERSATION_DEEP_SCAN_CACHE_MS = 300_000;
/**
 * Counts the first page too: with 100 rows a page the offsets go from 0 to 900 at most.
 */
const ONDI_CONVERSATION_MAX_PAGES = 10;
const RESULT_CACHE_MS = 45_000;
const MESSAGE_LIST_SIZE = 8;
const LONGER_MESSAGE_LIST_SIZE = 50;
/**
 * A chat costs at most 8 + 4 × 50 = 208 messages, even when the creator never answered in it.
 */
const MOST_MESSAGE_LISTS = 5;

export interface ConversationMessage {
  direction: 'inbound' | 'outbound';
  body: string;
  /**
   * ISO time, or an empty string when the message's time can't be read.
   */
  createdAt: string;
  /**
   * Not a digest but the group's and the message's id in one string, so it changes exactly when
   * another message is meant.
   */
  sourceHash: string;
  /** Fansly's numbers of what it carries, by which a sale is known to be this message's. */
  attachmentIds?: string[];
}

interface Conversation {
  groupId: string;
  fan: ScannedFan;
  /** The oldest first. */
  messages: ConversationMessage[];
}

interface Reading {
  /** The newest message that was read. */
  upTo: string;
  messages: ConversationMessage[];
}

export interface OndiConversationScan {
  ok: true;
  /**
   * Chats answered from the inbox or a kept reading, plus those chosen for reading, including ones
   * whose reading failed.
   */
  groupsChecked: number;
  /**
   * Counts joined, verified groups: a chat that stands on two pages counts once.
   */
  inboxRowsRead: number;
  aggregateGroupsResolved: number;
  unreadGroupsReported: number;
  conversations: Conversation[];
  durationMs: number;
  scannedAt: string;
}

interface InboxNeeds extends Pick<PageContext, 'clock' | 'site'> {
  gateway: Pick<
    Gateway,
    'dovraFanslyFetch' | 'fetchFanslyResponse' | 'readFanslyApiHeaders' | 'hasAuthorization'
  >;
}

type Headers = Record<string, string>;
type ScanAnswer = OndiConversationScan | { ok: false; reason: string };

export function createAgentInbox({ clock, site, gateway }: InboxNeeds) {
  // Keyed by the clamped limit, as pages of another size cut the inbox at other places.
  const results = new Map<number, { cachedAt: number; result: OndiConversationScan }>();
  const walks = new Map<number, { cachedAt: number; payloads: unknown[] }>();
  /** Chats in which the fan spoke last, by their group, as they were read up to that message. */
  const readings = new Map<string, Reading>();
  const isYoung = ({ cachedAt }: { cachedAt: number }, ms: number) => clock.millis() - cachedAt < ms;

  async function scan({ force, groupLimit }: { force: boolean; groupLimit: unknown }): Promise<ScanAnswer> {
    // Comes before the cache, so a result that is still young isn't given out once the session has
    // no authorization.
    if (!gateway.hasAuthorization()) return { ok: false, reason: 'fansly_session_not_authenticated' };
    const headers = gateway.readFanslyApiHeaders();
    // Missing, 0 and unreadable limits become 100; 10 is raised to 25, and 40.9 is cut to 40.
    const limit = clamp(groupLimit || 100, 25, 100, 100);
    const last = results.get(limit);
    if (last && !force && isYoung(last, RESULT_CACHE_MS)) return last.result;

    const startedAt = clock.millis();
    const groups = joinInboxPages(await readInbox(limit, force, headers));
    const resolved = groups.flatMap(({ identity, lastMessage }) => {
      const message = normalizeOndiConversationMessage(lastMessage, identity);
      if (!message) return [];
      if (message.direction === 'outbound') {
        // The creator has answered, so the reading kept for this chat is out of date. The next
        // message of the fan gets a new one.
        readings.delete(identity.groupId);
        return [conversationOf(identity, [message])];
      }
      // What the fan wrote before counts as well, so the chat waits until that is read.
      const reading = readings.get(identity.groupId);
      // A newer message of the fan has another sourceHash, so the old reading no longer matches
      // and the chat stays open for reading.
      return reading?.upTo === message.sourceHash ? [conversationOf(identity, reading.messages)] : [];
    });
    const known = new Set(resolved.map(({ groupId }) => groupId));
    // Keeps the order of the inbox, on which the slice below relies.
    const open = groups.filter(({ identity }) => !known.has(identity.groupId));
    const unread = open.filter(({ unreadCount }) => unreadCount > 0);
    // New questions wait for their reading, so a morning's worth of them gets more of it.
    const asked = open.filter(({ identity, lastMessage }) =>
      normalizeOndiConversationMessage(lastMessage, identity),
    );
    // The set drops repeats but keeps the first place of each, so chats with a readable last
    // message come first, then unread ones, then the top of the list. With 10 asked, 1 more unread
    // and 6 open ones not among them, 17 are found and the last is cut.
    const chosen = [...new Set([...asked, ...unread, ...open.slice(0, force ? 12 : 6)])].slice(0, 16);
    const read = await readConversations(
      chosen.map(({ identity }) => identity),
      headers,
    );

    const result: OndiConversationScan = {
      ok: true,
      groupsChecked: resolved.length + chosen.length,
      inboxRowsRead: groups.length,
      aggregateGroupsResolved: resolved.length,
      unreadGroupsReported: groups.filter(({ unreadCount }) => unreadCount > 0).length,
      conversations: [...resolved, ...read],
      durationMs: clock.millis() - startedAt,
      scannedAt: clock.now(),
    };
    // Stored after forced scans as well, so the next unforced one within 45 seconds gets this
    // result.
    results.set(limit, { cachedAt: clock.millis(), result });
    return result;
  }

  /** The inbox back to yesterday. Its older part changes little, so that is read anew only now and then. */
  async function readInbox(limit: number, force: boolean, headers: Headers): Promise<unknown[]> {
    // The first page is asked for in every case, because new messages show up there.
    const payloads = [await fetchOndiInboxPage(limit, 0, headers)];
    const walk = walks.get(limit);
    if (walk && !force && isYoung(walk, ONDI_CONVERSATION_DEEP_SCAN_CACHE_MS)) {
      // The fresh page stands before the kept ones. joinInboxPages takes the first it meets of a
      // group, so a chat that moved up is told by its new row.
      return [...payloads, ...walk.payloads.slice(1)];
    }
    const cutoff = clock.millis() - ONDI_CONVERSATION_RECENT_WINDOW_MS;
    for (let page = 1; page < ONDI_CONVERSATION_MAX_PAGES; page++) {
      const { rowCount, reachesCutoff } = ondiInboxPageCoverage(payloads.at(-1), cutoff);
      // A page that isn't full is the last one. With a limit of 100, 99 rows end the walk whatever
      // their age.
      if (rowCount < limit || reachesCutoff) break;
      payloads.push(await fetchOndiInboxPage(limit, page * limit, headers));
    }
    // Reached only when every page came, so a walk that broke off is not kept as if it were whole.
    walks.set(limit, { cachedAt: clock.millis(), payloads });
    return payloads;
  }

  async function fetchOndiInboxPage(limit: number, offset: number, headers: Headers): Promise<unknown> {
    const query = `limit=${limit}&offset=${offset}&ngsw-bypass=true`;
    const response = await gateway.dovraFanslyFetch(`${site.apiOrigin}${MESSAGING_GROUPS_PATH}?${query}`, {
      credentials: 'include',
      cache: 'no-store',
      headers,
      dovraTimeoutMs: 12_000,
    });
    // Ends the whole scan; the message, such as fansly_groups_429, becomes the reason the shell is
    // told.
    if (!response.ok) throw new Error(`fansly_groups_${response.status}`);
    return response.json();
  }

  async function readConversations(identities: readonly FanIdentity[], headers: Headers) {
    const conversations: Conversation[] = [];
    await sideBySide(2, identities, async (identity) => {
      // A chat that can't be read counts as empty and is left out, without failing the others. No
      // reading is stored for it, so it stays open for a later scan.
      const messages = await readChat(identity, headers).catch(() => []);
      const newest = messages.at(-1);
      if (!newest) return;
      // Messages are sorted oldest first, so the last is the one the inbox should show next time
      // if nothing new was written.
      readings.set(identity.groupId, { upTo: newest.sourceHash, messages });
      conversations.push(conversationOf(identity, messages));
    });
    return conversations;
  }

  /** The newest messages, as far back as the creator's last one. */
  async function readChat(identity: FanIdentity, headers: Headers): Promise<ConversationMessage[]> {
    // Gathers all lists by message id, so a message that comes twice is held once.
    const listed = new Map<string, FanslyRecord>();
    for (let list = 1; ; list++) {
      const limit = list === 1 ? MESSAGE_LIST_SIZE : LONGER_MESSAGE_LIST_SIZE;
      // The oldest id so far, since lists come newest first and a map keeps the order of
      // insertion. The first list has none and starts at the newest message.
      const before = [...listed.keys()].at(-1);
      const query = `groupId=${identity.groupId}&limit=${limit}${before ? `&before=${before}` : ''}`;
      const address = `${site.apiOrigin}/api/v1/message?${query}&ngsw-bypass=true`;
      const answer = await gateway.fetchFanslyResponse(address, headers, 5_000);
      const page = recordsOf(recordOf(answer).messages);
      for (const message of page) listed.set(firstText(message.id), message);
      // Built anew from everything gathered in each round. Reversing first matters because the
      // sort is stable: ids 9, 8, 7 of the same second end as 7, 8, 9. Messages without a readable
      // time go to the front.
      const messages = [...listed.values()]
        .map((message) => normalizeOndiConversationMessage(message, identity))
        .filter((message) => message !== null)
        // They come newest first, and several may share a second.
        .reverse()
        .sort((a, b) => (a.createdAt < b.createdAt ? -1 : a.createdAt > b.createdAt ? 1 : 0));
      // Compares the raw page with its limit, not the messages left after filtering, or a dropped
      // message would look like the start of the chat.
      const isWhole = page.length < limit || list === MOST_MESSAGE_LISTS;
      if (isWhole || messages.some(({ direction }) => direction === 'outbound')) return messages;
    }
  }

  return { scanFanslyOndiConversations: joinRunning(scan) };
}

interface InboxGroup {
  identity: FanIdentity;
  unreadCount: number;
  lastMessage: FanslyRecord;
}

/** Of a group that several pages tell of, the newest page counts. */
function joinInboxPages(payloads: readonly unknown[]): InboxGroup[] {
  // Accounts of all pages are pooled, so a row can be matched with an account that another page
  // brought.
  const accounts = payloads.flatMap(messagingPayloadAccounts);
  const rows = new Map<string, FanslyRecord>();
  const details = new Map<string, FanslyRecord>();
  for (const row of payloads.flatMap(messagingPayloadRows)) {
    const groupId = groupIdOf(row);
    // Pages come newest first, so the first row met of a group is the one to keep.
    if (groupId && !rows.has(groupId)) rows.set(groupId, row);
  }
  for (const detail of payloads.flatMap(messagingPayloadGroups)) {
    const groupId = firstText(detail.id, detail.groupId);
    if (!details.has(groupId)) details.set(groupId, detail);
  }
  // The map gives groups in the order they were first met, the newest page first. Groups whose fan
  // isn't verified are dropped and never read.
  return [...rows]
    .map(([groupId, row]) => ({
      identity: normalizeMessagingIdentity(groupId, row, accounts),
      unreadCount: messagingGroupUnreadCount(row),
      lastMessage: recordOf(details.get(groupId)?.lastMessage),
    }))
    .filter(({ identity }) => identity.verified);
}

/**
 * Takes the largest of the counts present: '2' beside 3 gives 3. The flags are asked only when
 * there is no usable number, so a count of 0 wins over unread being true.
 */
function messagingGroupUnreadCount(row: FanslyRecord): number {
  const { unreadCount, unreadMessageCount, unreadMessages, messagesUnread, metadata } = row;
  const counts = [
    unreadCount,
    unreadMessageCount,
    unreadMessages,
    messagesUnread,
    recordOf(metadata).unreadCount,
  ]
    .filter((count) => typeof count === 'number' || (typeof count === 'string' && count.trim() !== ''))
    .map(Number)
    .filter(Number.isFinite);
  if (counts.length > 0) return Math.max(0, ...counts);
  return row.unread === true || row.hasUnread === true ? 1 : 0;
}

/** Null for what has no author or says nothing. */
function normalizeOndiConversationMessage(
  message: FanslyRecord,
  { groupId, accountId }: FanIdentity,
): ConversationMessage | null {
  const id = firstText(message.id);
  const sender = normalizeFanslyAccountId(message.senderId);
  const text = cleanIdentity(message.content || message.text, 2_000);
  const carried = messageAttachmentIds(message);
  // A message with attachments but no text still counts as one, or a chat ending in a picture
  // would seem to have no last message.
  const body = text || (recordsOf(message.attachments).length > 0 ? '[Media]' : '');
  if (!id || !sender || !body) return null;
  return {
    direction: sender === accountId ? 'inbound' : 'outbound',
    body,
    createdAt: messageTime(message.createdAt),
    sourceHash: `fansly-message:${groupId}:${id}`,
    ...(carried.length > 0 && { attachmentIds: carried }),
  };
}

const conversationOf = (identity: FanIdentity, messages: ConversationMessage[]): Conversation => ({
  groupId: identity.groupId,
  fan: describeFan(identity),
  messages,
});
