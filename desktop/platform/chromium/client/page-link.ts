/** The page's end of the line to the shell. Runs at the head of every script that the platform injects. */
import type { PageHost, Release } from '../../../../shared/page-host.ts';
import type { LinkMessage, PageLink, PageLinkFactory, Scope } from './link-protocol.ts';

/** Filled here, and read by the code that this script is joined with (see ../page-script.ts). */
declare const pageLinkFactory: Partial<PageLinkFactory>;

type Listener = (payload: unknown) => void;

pageLinkFactory.connect = (names) => {
  const world = globalThis as unknown as Record<string, unknown>;
  const binding = world[names.binding] as (text: string) => void;
  const post = (message: LinkMessage) => binding(JSON.stringify(message));

  const listeners = new Map<string, Set<Listener>>();
  const waiting = new Map<number, { resolve: Listener; reject: (error: Error) => void }>();
  let lastRequest = 0;

  const link: PageLink = {
    deliver(scope, channel, payload) {
      for (const listener of [...(listeners.get(`${scope} ${channel}`) ?? [])]) {
        try {
          listener(payload);
        } catch (error) {
          console.error(error);
        }
      }
    },
    settle(request, answer) {
      const asked = waiting.get(request);
      waiting.delete(request);
      if ('error' in answer) asked?.reject(new Error(answer.error));
      else asked?.resolve(answer.value);
    },
  };
  // The shell takes this at once and removes it.
  Object.defineProperty(world, names.receiver, { value: link, configurable: true });
  post({ kind: 'hello' });

  function open(scope: Scope, data: unknown): PageHost {
    return {
      data,
      send: (channel, payload) => post({ kind: 'message', scope, channel, payload }),
      request: (channel, payload) =>
        new Promise((resolve, reject) => {
          const request = ++lastRequest;
          waiting.set(request, { resolve, reject });
          post({ kind: 'request', scope, channel, payload, request });
        }),
      on(channel, listener): Release {
        const key = `${scope} ${channel}`;
        const entry: Listener = (payload) => listener(payload);
        const entries = listeners.get(key) ?? new Set();
        listeners.set(key, entries.add(entry));
        return () => void entries.delete(entry);
      },
      sendToEmbedder: (channel, payload) => post({ kind: 'message', scope: 'embedder', channel, payload }),
    };
  }
  return { open };
};
