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

/** What a message holds, as far as it decides on the way that it takes. */
interface Contents {
  priceCents: number;
  /** Behind the price, or simply the message's media where there is none. */
  paidMedia: readonly unknown[];
  previewMedia: readonly unknown[];
}

/**
 * Whether a message can only be sent while its chat is open, so that whoever presses Send must stay there until it has
 * left. All others go to their chat by its group, whichever one is open by then.
 */
export const needsOpenChat = (
  { priceCents, paidMedia, previewMedia }: Contents,
  { groupId }: Pick<StagedFor, 'groupId'>,
): boolean =>
  // Fansly takes free previews in its composer alone.
  groupId === '' || (priceCents > 0 && paidMedia.length > 0 && previewMedia.length > 0);

/**
 * A medium that a message wanted and Fansly doesn't have for this creator: it was deleted there, or is another creator's.
 * The result of a refused message lists them as `missingMedia`.
 */
export interface MissingMedium {
  /** The name by which the script knows it. */
  title: string;
  /** Its number in the creator's library. */
  accountMediaId: string;
}
