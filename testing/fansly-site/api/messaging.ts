/*
 * Lists a creator's chats, reads and sends messages, and marks chats as read. Sending stores a
 * message together with the fault drawn for it, and reading consults that fault to decide whether
 * the message shows yet. The two therefore share `faultOf`, which keeps such faults out of the
 * messages themselves. A chat is looked up among the creator's own, so a stranger's group answers
 * 404 like an unknown one.
 */
import type { Creator } from '../creator.ts';
import type { MessageFault } from '../faults.ts';
import type { Attachment, Message } from '../records.ts';
import type { Chat, World } from '../world.ts';
import { ApiError, type ApiRequest, type ApiRoute, slice } from './route.ts';

/** What happened to messages on their way. Some were accepted but don't show yet. */
const faultOf = new WeakMap<Message, MessageFault>();

/**
 * A message without a fault, or whose count has reached 0, shows. Listing the groups uses this too
 * but doesn't lower the count.
 */
const visible = ({ messages }: Chat) => messages.filter((message) => !faultOf.get(message)?.hiddenForReads);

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
  // An unknown or missing `before` gives -1, so the page starts at index 0, the newest. If
  // `before` is found at index 2, the page starts at index 3.
  const last = newestFirst.findIndex(({ id }) => id === query.before);
  const messages = slice(newestFirst.slice(last + 1), query, 25);
  // Counts down after the page was chosen: with `hiddenForReads` at 1, this read still misses the
  // message and the next one shows it. The count drops for hidden messages anywhere in the chat,
  // whatever page was asked for.
  for (const message of chat.messages) {
    const fault = faultOf.get(message);
    if (fault?.hiddenForReads) fault.hiddenForReads -= 1;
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
  // An attachment may name a medium or a bundle, but it must belong to the sender.
  const unknown = given.some(
    ({ contentId }) => ![...creator.media, ...creator.bundles].some(({ id }) => id === contentId),
  );
  if (unknown) throw new ApiError(400, 8, 'Attachment not found');
  if (!given.length && !String(body.content ?? '').trim()) throw new ApiError(400, 9, 'Message is empty');

  // Taken after the checks, so a rejected request uses up no fault.
  const fault = faults.takeMessageFault();
  const { withoutAttachments = false, silent = false } = fault;
  // Messages of type 2 lose their attachments, although the answer lists them.
  const attachments = withoutAttachments || body.type === 2 ? [] : given;
  const message = world.write(chat, creator, body.content ?? '', { attachments });
  faultOf.set(message, fault);
  // The message is already stored here, so the sender gets an empty answer for something that did
  // arrive.
  if (silent) return {};
  // `withoutAttachments` empties both the stored message and the answer. For type 2 the answer
  // still lists what was given, and a later read reveals the loss.
  return { ...message, attachments: withoutAttachments ? [] : given };
}

function ownChat(world: World, creator: Creator, groupId: string | undefined): Chat {
  const chat = world.chatsOf(creator).find((candidate) => candidate.groupId === groupId);
  if (!chat) throw new ApiError(404, 7, 'Group not found');
  return chat;
}

const markAsRead: ApiRoute = ({ world, creator }) => {
  // Clears the count in all of the creator's chats; no group is read from the request.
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
