import type { Events, Release } from './platform.ts';

/** The one way in which this layer tells of events: typed, and a faulty listener can't stop the others. */
export class Emitter<EventMap> implements Events<EventMap> {
  readonly #listeners = new Map<keyof EventMap, Set<(event: never) => void>>();

  on<Name extends keyof EventMap>(name: Name, listener: (event: EventMap[Name]) => void): Release {
    // An own function, so that one listener registered twice is heard and removed twice.
    const entry = (event: EventMap[Name]) => listener(event);
    const listeners = this.#listeners.get(name) ?? new Set();
    this.#listeners.set(name, listeners.add(entry));
    return () => void listeners.delete(entry);
  }

  emit<Name extends keyof EventMap>(name: Name, event: EventMap[Name]): void {
    for (const listener of [...(this.#listeners.get(name) ?? [])]) {
      try {
        (listener as (event: EventMap[Name]) => void)(event);
      } catch (error) {
        console.error(`[dovra] A listener of "${String(name)}" failed:`, error);
      }
    }
  }
}
