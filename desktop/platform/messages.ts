/*
 * Routes messages from pages by channel name: `request` goes to the one handler and hands back its
 * result, `deliver` goes to all listeners and returns nothing. A failing handler rejects the
 * request, while a failing listener is only logged.
 */
import type { Messages, Release, Sender } from './platform.ts';

type Handler = (payload: unknown, sender: Sender) => unknown;

/** Who answers and who listens on each channel. */
export class MessageChannels implements Messages {
  readonly #handlers = new Map<string, Handler>();
  readonly #listeners = new Map<string, Set<Handler>>();

  answer(channel: string, handler: Handler): Release {
    if (this.#handlers.has(channel)) throw new Error(`The channel "${channel}" is answered already`);
    this.#handlers.set(channel, handler);
    return () => {
      // Releasing twice, or after another handler has taken the channel, must not remove the newer
      // one.
      if (this.#handlers.get(channel) === handler) this.#handlers.delete(channel);
    };
  }

  listen(channel: string, listener: Handler): Release {
    const entry: Handler = (payload, sender) => listener(payload, sender);
    const listeners = this.#listeners.get(channel) ?? new Set();
    this.#listeners.set(channel, listeners.add(entry));
    return () => void listeners.delete(entry);
  }

  async request(channel: string, payload: unknown, sender: Sender): Promise<unknown> {
    const handler = this.#handlers.get(channel);
    if (!handler) throw new Error(`Nothing answers on "${channel}"`);
    return handler(payload, sender);
  }

  deliver(channel: string, payload: unknown, sender: Sender): void {
    // The copy fixes who hears this message, even if a listener adds or releases others meanwhile.
    for (const listener of [...(this.#listeners.get(channel) ?? [])]) {
      try {
        listener(payload, sender);
      } catch (error) {
        console.error(`[dovra] A listener on "${channel}" failed:`, error);
      }
    }
  }
}
