/** Ends what it was returned for: a subscription, a hook, a hold. Calling it again does nothing. */
export type Release = () => void;

/**
 * What a script that the shell injects into a page has of the world outside that page. The platform hands it
 * to the script as the free variable `pageHost`, so neither the page nor its frames can get hold of it:
 *
 *     declare const pageHost: PageHost;
 */
export interface PageHost {
  /** What the shell gave along with the script (see `PageScript.data` in the platform). */
  readonly data: unknown;
  /** A one-way message to the shell. */
  send(channel: string, payload?: unknown): void;
  /** Asks the shell. Fails with the message of the shell's error. */
  request(channel: string, payload?: unknown): Promise<unknown>;
  /** Hears the shell's messages, and in an embedded page also those that the app page sends to its element. */
  on(channel: string, listener: (payload: unknown) => void): Release;
  /** A message to the app page that embeds this page; its element gets it as the event `page-message`. */
  sendToEmbedder(channel: string, payload?: unknown): void;
}
