import { HOST_CHANNEL, type HostMessages } from '../shared/fansly/host-messages.ts';
import type { PageContext } from './context.ts';

/** Tells the app window that embeds this page. A hidden page has no such window, and nobody hears it. */
export type SendToHost = <Type extends keyof HostMessages>(type: Type, fields: HostMessages[Type]) => void;

export function createSendToHost({
  shell,
  window,
  document,
  clock,
}: Pick<PageContext, 'shell' | 'window' | 'document' | 'clock'>): SendToHost {
  return (type, fields) =>
    shell.sendToEmbedder(HOST_CHANNEL, {
      type,
      payload: { url: window.location.href, title: document.title, ...fields },
      sentAt: clock.now(),
    });
}
