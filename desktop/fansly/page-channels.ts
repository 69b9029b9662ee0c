/**
 * The shell's end of its talk with Fansly pages. Every message is checked here, where its handler is registered: it
 * must come from a page that shows Fansly in a Fansly session, and fit the shape that the handler expects.
 */
import type { z } from 'zod';
import type { PageMessages, PagePushes, PageRequests } from '../../shared/fansly/page-channels.ts';
import { isFanslyPartition } from '../../shared/fansly/partitions.ts';
import type { IsFanslyUrl } from '../../shared/fansly/site.ts';
import type { Messages, Page, Release, Sender } from '../platform/platform.ts';
import type { WriteRuntimeLog } from '../runtime/log.ts';

export interface PageChannels {
  /** A page that may not ask, or asks for nonsense, is answered with a refusal. */
  answer<Channel extends keyof PageRequests, Payload>(
    channel: Channel,
    shape: z.ZodType<Payload>,
    handler: (payload: Payload, page: Page) => Answer<Channel> | Promise<Answer<Channel>>,
  ): void;
  listen<Payload>(
    channel: keyof PageMessages,
    shape: z.ZodType<Payload>,
    listener: (payload: Payload, page: Page) => void,
  ): Release;
}

type Answer<Channel extends keyof PageRequests> = PageRequests[Channel]['answer'];

interface ChannelOptions {
  messages: Messages;
  isFanslyUrl: IsFanslyUrl;
  log: WriteRuntimeLog;
}

export function createPageChannels({ messages, isFanslyUrl, log }: ChannelOptions): PageChannels {
  const isFanslyWebviewRenderer = ({ page, url }: Sender) =>
    page.alive &&
    (page.kind === 'embedded' || page.kind === 'hidden') &&
    isFanslyUrl(url) &&
    isFanslyUrl(page.url) &&
    isFanslyPartition(page.partition?.name ?? '');

  return {
    answer(channel, shape, handler) {
      messages.answer(channel, (payload, sender) => {
        if (!isFanslyWebviewRenderer(sender)) return { ok: false, reason: 'untrusted_sender' };
        const { success, data } = shape.safeParse(payload);
        return success ? handler(data, sender.page) : { ok: false, reason: 'invalid_request' };
      });
    },
    listen: (channel, shape, listener) =>
      messages.listen(channel, (payload, sender) => {
        if (!isFanslyWebviewRenderer(sender)) return;
        const { success, data } = shape.safeParse(payload);
        if (success) listener(data, sender.page);
        else log('window', `Dropped a malformed message of a Fansly page on ${channel}`);
      }),
  };
}

export function tellPage<Channel extends keyof PagePushes>(
  page: Page,
  channel: Channel,
  payload: PagePushes[Channel],
): void {
  page.send(channel, payload);
}
