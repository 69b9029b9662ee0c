/** What `<dovra-page>` and the platform say to each other. */
import type { EmbeddedPageEvents } from '../../../../shared/embedded-page-events.ts';

/** What the element asks the platform to do with its page. */
export type PageCommand =
  | { type: 'send'; channel: string; payload?: unknown }
  | { type: 'load'; url: string }
  | { type: 'reload' }
  | { type: 'go-back' }
  | { type: 'focus' }
  | { type: 'remove' };

export type PageNews = {
  [Name in keyof EmbeddedPageEvents]: { id: string; name: Name; detail: EmbeddedPageEvents[Name] };
}[keyof EmbeddedPageEvents];
