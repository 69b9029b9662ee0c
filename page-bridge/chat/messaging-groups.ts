/** How Fansly's list of message groups is read: who the fan of each group is. */
import { normalizeFanslyAccountId } from '../../shared/fansly/profile-links.ts';
import { firstText, recordOf, recordsOf, type FanslyRecord } from '../../shared/fansly/records.ts';

const lists = (holder: FanslyRecord, ...names: string[]): FanslyRecord[] =>
  names.flatMap((name) => recordsOf(holder[name]));

export const MESSAGING_GROUPS_PATH = '/api/v1/messaging/groups';

/** The fan of one message group. */
export interface FanIdentity {
  groupId: string;
  /** The fan's account number, empty while unknown. */
  accountId: string;
  /** With a leading "@", or empty. */
  handle: string;
  displayName: string;
  avatarUrl: string;
  /** Whether the account is known. */
  verified: boolean;
  source?: 'visible-fansly-profile-link';
}

/** A fan as a link on the page shows them. Without a source it is Fansly's API that named them. */
export type SeenFan = FanIdentity & Required<Pick<FanIdentity, 'source'>>;

const responseOf = (payload: unknown) => recordOf(recordOf(payload).response);

export const messagingPayloadRows = (payload: unknown): FanslyRecord[] =>
  lists(responseOf(payload), 'data', 'groups', 'messagingGroups');

export function messagingPayloadAccounts(payload: unknown): FanslyRecord[] {
  const response = responseOf(payload);
  return [
    ...lists(response, 'accounts', 'profiles'),
    ...lists(recordOf(response.aggregationData), 'accounts', 'profiles'),
  ];
}

/** The details of the groups, such as their last messages. */
export function messagingPayloadGroups(payload: unknown): FanslyRecord[] {
  const response = responseOf(payload);
  return [
    ...lists(recordOf(response.aggregationData), 'groups'),
    ...lists(response, 'groupDetails', 'groups'),
  ];
}

export const groupIdOf = (row: FanslyRecord): string => firstText(row.groupId, row.id);

export const withAtSign = (handle: string): string => {
  const bare = handle.trim().replace(/^@/, '');
  return bare && `@${bare}`;
};

export function normalizeMessagingIdentity(
  groupId: string,
  row: FanslyRecord,
  accounts: readonly FanslyRecord[],
): FanIdentity {
  const nested = recordOf(row.partnerAccount ?? row.partner ?? row.account);
  const accountId = normalizeFanslyAccountId(row.partnerAccountId ?? nested.id ?? nested.accountId);
  const account =
    (accountId && accounts.find((entry) => firstText(entry.id, entry.accountId) === accountId)) || nested;
  return {
    groupId,
    accountId,
    handle: withAtSign(firstText(account.username, account.handle, row.partnerUsername, row.partnerHandle)),
    displayName: firstText(account.displayName, account.name, row.partnerDisplayName),
    avatarUrl: firstText(recordOf(account.avatar).url, account.avatarUrl, account.profileImageUrl),
    verified: accountId !== '',
  };
}
