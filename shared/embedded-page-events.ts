/** The events of `<dovra-page>` (embedded-page.ts) and their `detail`. */
export interface EmbeddedPageEvents {
  /** The page's document is ready: its structure is there, images may still load. */
  'page-ready': { url: string };
  /** The page has finished loading. */
  'page-load': { url: string };
  /** The page has a new address: by a load, or by a change within the page. */
  'page-navigate': { url: string; withinPage: boolean };
  'page-title': { title: string };
  'page-load-failed': { url: string; description: string };
  /** The page's script sent a message with `pageHost.sendToEmbedder`. */
  'page-message': { channel: string; payload: unknown };
  /** The page's process ended. `reload()` brings it back. */
  'page-crashed': { reason: string };
}
