import type { EmbeddedPageEvents } from './embedded-page-events.ts';

/** The element of the app page that stands for an embedded page with a signed-in session of its own. */
export const EMBEDDED_PAGE_TAG = 'dovra-page';

/**
 * `<dovra-page partition="persist:…" src="https://…">`, offered by the desktop shell; in a plain browser the tag
 * is an unknown element without these members. The embedded page fills the element's box and follows it.
 * What the app page shows above that box (menus, dialogs, panels) stays above the embedded page and keeps its clicks.
 * The embedded page really lies below the app page. So that it can be seen through a dialog's half-clear backdrop, the
 * elements around `<dovra-page>`, the body included, should have no background of their own.
 *
 * `partition` and `src` are read once, when the element is first connected: a later change never reloads the page.
 * The page lives as long as the element is in the document; hiding the element only takes the page out of sight,
 * and it runs on at full speed. Moving the element within the document in one go keeps the page.
 */
export interface EmbeddedPageElement extends HTMLElement {
  /** The page's address at present; the one it was told to open until it has one. Empty when the shell refused it. */
  readonly url: string;
  /** The title of the page's document at present. */
  readonly pageTitle: string;
  /** A one-way message to the script that the shell placed into the page. */
  send(channel: string, payload?: unknown): void;
  /** Runs a script in the page, as if the user had caused it, and answers its (awaited) value. Fails when the script does. */
  run(script: string): Promise<unknown>;
  /** Opens another address; the shell's guards hold. */
  load(url: string): void;
  reload(): void;
  goBack(): void;
  /** Gives the page the keyboard. `focus()` does the same. */
  focusPage(): void;
}

/** The element's events for `addEventListener`, typed. */
export type EmbeddedPageEvent<Name extends keyof EmbeddedPageEvents> = CustomEvent<EmbeddedPageEvents[Name]>;
