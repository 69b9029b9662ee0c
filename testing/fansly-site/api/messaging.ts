import type { Creator } from '../creator.ts';
import type { Attachment, Message } from '../records.ts';
import type { Chat, World } from '../world.ts';
import { ApiError, type ApiRequest, type ApiRoute, slice } from './route.ts';

/** Messages that were accepted but don't show yet, with the reads they stay out of. */
const hiddenFor = new WeakMap<Message, number>();

const visible = ({ messages }: Chat) => messages.filter((message) => !hiddenFor.get(message));

const groups: ApiRoute = ({ world, creator, query }) => {
  const chats = slice(world.chatsOf(creator), query);
  return {
    data: chats.map(({ groupId, fan, unreadCount }) => ({
      groupId,
      partnerAccountId: fan.id,
      partnerUsername: fan.username,
      unreadCount,
    })),
    aggregationData: {
      accounts: chats.map(({ fan }) => fan),
      groups: chats.map((chat) => ({ id: chat.groupId, lastMessage: visible(chat).at(-1) ?? null })),
    },
  };
};

const readMessages: ApiRoute = ({ world, creator, query }) => {
  const chat = ownChat(world, creator, query.groupId);
  const newestFirst = visible(chat).toReversed();
  const last = newestFirst.findIndex(({ id }) => id === query.before);
  const messages = slice(newestFirst.slice(last + 1), query, 25);
  for (const message of chat.messages) {
    const reads = hiddenFor.get(message);
    if (reads) hiddenFor.set(message, reads - 1);
  }
  const ids = messages.flatMap(({ attachments }) => attachments.map(({ contentId }) => contentId));
  const accountMediaBundles = creator.bundles.filter(({ id }) => ids.includes(id));
  // Of a bundle's media only the first comes along.
  const covers = accountMediaBundles.map(({ accountMediaIds }) => accountMediaIds[0]);
  const accountMedia = creator.media.filter(({ id }) => ids.includes(id) || covers.includes(id));
  return { messages, accountMedia, accountMediaBundles };
};

function send({ world, creator, faults, body }: ApiRequest) {
  const chat = ownChat(world, creator, body.groupId);
  const given = (body.attachments ?? []) as Attachment[];
  const unknown = given.some(
    ({ contentId }) => ![...creator.media, ...creator.bundles].some(({ id }) => id === contentId),
  );
  if (unknown) throw new ApiError(400, 8, 'Attachment not found');
  if (!given.length && !String(body.content ?? '').trim()) throw new ApiError(400, 9, 'Message is empty');

  const { hiddenForReads = 0, withoutAttachments = false, silent = false } = faults.takeMessageFault();
  // Messages of type 2 lose their attachments, although the answer lists them.
  const attachments = withoutAttachments || body.type === 2 ? [] : given;
  const message = world.write(chat, creator, body.content ?? '', { attachments });
  if (hiddenForReads) hiddenFor.set(message, hiddenForReads);
  if (silent) return {};
  return { ...message, attachments: withoutAttachments ? [] : given };
}

function ownChat(world: World, creator: Creator, groupId: string | undefined): Chat {
  const chat = world.chatsOf(creator).find((candidate) => candidate.groupId === groupId);
  if (!chat) throw new ApiError(404, 7, 'Group not found');
  return chat;
}

const markAsRead: ApiRoute = ({ world, creator }) => {
  for (const chat of world.chatsOf(creator)) chat.unreadCount = 0;
  world.changed();
  return {};
};

export const messagingRoutes: Record<string, ApiRoute> = {
  'GET /messaging/groups': groups,
  'POST /messaging/groups/read': markAsRead,
  'GET /message': readMessages,
  'POST /message': send,
};
