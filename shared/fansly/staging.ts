/**
 * For whom a message is staged. It is made at the click and goes along to every try, so that no later one can mean
 * another chat, and none begins once nobody waits for it.
 */
export interface StagedFor {
  /** The same for all that comes of one click. */
  id: string;
  /** Fansly's message group; empty while the page hasn't told it. */
  groupId: string;
  /** The fan's handle with its "@", for chats whose group isn't known. */
  handle: string;
  /** When it is too late to send, in milliseconds since 1970. */
  until: number;
}

/**
 * What stands for the answer of a document that has gone in the middle of a staging: its message may have left or not.
 * The page's next document may know: it is asked the same with `onlyLook`.
 */
export const interruptedStaging = {
  ok: false,
  reason: 'message_delivery_unverified',
  interrupted: true,
} as const;
