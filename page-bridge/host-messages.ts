import type { PageContext } from './context.ts';

export type HostMessageType = 'snapshot' | 'earnings-api' | 'stage-composer-result';

/** Tells the app window that embeds this page. A hidden page has no such window, and nobody hears it. */
export type SendToHost = (type: HostMessageType, fields: object) => void;

export function createSendToHost({
  shell,
  window,
  document,
  clock,
}: Pick<PageContext, 'shell' | 'window' | 'document' | 'clock'>): SendToHost {
  return (type, fields) =>
    shell.sendToEmbedder('fansly:webview', {
      type,
      payload: { url: window.location.href, title: document.title, ...fields },
      sentAt: clock.now(),
    });
}
