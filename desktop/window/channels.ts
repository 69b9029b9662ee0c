/**
 * The shell's end of its talk with the app window. Every message is checked here, where its handler is registered:
 * it must come from the window's own page at the app's own origin, and fit the shape that the handler expects.
 */
import { z } from 'zod';
import type { WindowMessages, WindowRequests } from '../../shared/desktop-channels.ts';
import type { Messages } from '../platform/platform.ts';
import type { WriteRuntimeLog } from '../runtime/log.ts';
import type { SenderChecks } from './senders.ts';

export interface WindowChannels {
  answer<Channel extends keyof WindowRequests, Payload>(
    channel: Channel,
    shape: z.ZodType<Payload>,
    handler: (payload: Payload) => Answer<Channel> | Promise<Answer<Channel>>,
  ): void;
  listen<Payload>(
    channel: keyof WindowMessages,
    shape: z.ZodType<Payload>,
    listener: (payload: Payload) => void,
  ): void;
}

type Answer<Channel extends keyof WindowRequests> = WindowRequests[Channel]['answer'];

/** For channels that carry nothing. */
export const nothing = z.unknown().transform(() => undefined);

interface ChannelOptions {
  messages: Messages;
  senders: SenderChecks;
  log: WriteRuntimeLog;
}

export function createWindowChannels({ messages, senders, log }: ChannelOptions): WindowChannels {
  return {
    answer(channel, shape, handler) {
      messages.answer(channel, async (payload, sender) => {
        senders.requireMainRenderer(sender);
        const { success, data } = shape.safeParse(payload);
        if (!success) throw new Error(`Invalid request on ${channel}`);
        return handler(data);
      });
    },
    listen(channel, shape, listener) {
      messages.listen(channel, (payload, sender) => {
        if (!senders.isMainRenderer(sender)) return;
        const { success, data } = shape.safeParse(payload);
        if (success) listener(data);
        else log('window', `Dropped a malformed message on ${channel}`);
      });
    },
  };
}
