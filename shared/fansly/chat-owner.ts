/** Whose chats Fansly tells of: in a chat of two, whoever has written and isn't the fan. */
import { isAccountId } from './account.ts';
import { firstText, recordOf, recordsOf } from './records.ts';

export interface ChatOfTwo {
  groupId: string;
  fanId: string;
}

const chatsIn = (groups: unknown): ChatOfTwo[] =>
  recordsOf(recordOf(recordOf(groups).response).data)
    .map((row) => ({ groupId: firstText(row.groupId), fanId: firstText(row.partnerAccountId) }))
    .filter(({ groupId, fanId }) => groupId && isAccountId(fanId));

export const firstChatIn = (groups: unknown): ChatOfTwo | undefined => chatsIn(groups)[0];

/** From a list of chats with their last messages. Empty when it doesn't tell. */
export function creatorInGroups(groups: unknown): string {
  const fans = new Map(chatsIn(groups).map(({ groupId, fanId }) => [groupId, fanId]));
  const { aggregationData } = recordOf(recordOf(groups).response);
  return onlyOne(
    recordsOf(recordOf(aggregationData).groups).flatMap(({ id, lastMessage }) => {
      const fan = fans.get(firstText(id));
      const sender = firstText(recordOf(lastMessage).senderId);
      return fan && sender !== fan ? [sender] : [];
    }),
  );
}

export const creatorInMessages = (messages: unknown, fanId: string): string =>
  onlyOne(
    recordsOf(recordOf(recordOf(messages).response).messages)
      .map(({ senderId }) => firstText(senderId))
      .filter((sender) => sender !== fanId),
  );

/** Where several people write, nobody knows whose the chats are. */
function onlyOne(senders: string[]): string {
  const [account = '', ...others] = new Set(senders.filter(isAccountId));
  return others.length ? '' : account;
}
