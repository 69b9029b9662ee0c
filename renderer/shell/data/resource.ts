import { createStore, type StoreApi } from 'zustand/vanilla';
import { fetchAllPages } from './pages.ts';
import type { Service } from './service.ts';

/** The last good answer of each address, for as long as the page lives. */
export type ResourceCache = Map<string, unknown>;

export interface ResourceState<Value> {
  value: Value;
  /** Whether there is anything to show yet. Once there is, a load that fails changes nothing. */
  status: 'loading' | 'ready' | 'failed';
}

/** A value that is read from the service and stays as it is while a newer one is on its way or fails. */
export interface Resource<Value> {
  state: StoreApi<ResourceState<Value>>;
  load(url: string): Promise<void>;
  /** Changes the value on screen, never the cache. A list keeps its value when given something else. */
  set(update: Value | ((value: Value) => Value)): void;
  /** Shows nothing of what was loaded, until the next load. */
  forget(): void;
  cancel(): void;
}

const matchesResourceShape = (candidate: unknown, initial: unknown) =>
  !Array.isArray(initial) || Array.isArray(candidate);

function cachedOrInitial<Value>(cached: unknown, initial: Value): Value {
  return cached != null && matchesResourceShape(cached, initial) ? (cached as Value) : initial;
}

export function createResource<Value>(
  service: Service,
  cache: ResourceCache,
  initial: Value,
  firstUrl?: string,
  /** Puts what comes in the order in which it shows. */
  arrange: (next: Value) => Value = (next) => next,
): Resource<Value> {
  const cached = cachedOrInitial(firstUrl === undefined ? undefined : cache.get(firstUrl), initial);
  const first = cached === initial ? initial : arrange(cached);
  const state = createStore<ResourceState<Value>>(() => ({
    value: first,
    status: first === initial ? 'loading' : 'ready',
  }));
  const show = (next: Value) => state.setState({ value: arrange(next), status: 'ready' });
  let running: AbortController | undefined;

  return {
    state,
    async load(url) {
      running?.abort();
      const load = (running = new AbortController());
      showCached(url);
      const answer = await read(url, load.signal).catch(() => null);
      if (running !== load) return;
      if (answer == null || !matchesResourceShape(answer, initial)) {
        if (state.getState().status === 'loading') state.setState({ status: 'failed' });
        return;
      }
      cache.set(url, answer);
      show(answer as Value);
    },
    set(update) {
      const { value } = state.getState();
      const next = typeof update === 'function' ? (update as (value: Value) => Value)(value) : update;
      if (matchesResourceShape(next, initial)) show(next);
    },
    forget() {
      running?.abort();
      running = undefined;
      state.setState({ value: initial, status: 'loading' });
    },
    cancel() {
      running?.abort();
      running = undefined;
    },
  };

  function showCached(url: string) {
    const cached = cache.get(url);
    if (cached === undefined) return;
    if (matchesResourceShape(cached, initial)) show(cached as Value);
    else cache.delete(url);
  }

  async function read(url: string, signal: AbortSignal): Promise<unknown> {
    if (Array.isArray(initial)) return (await fetchAllPages(service, url, signal)).payload;
    const response = await service.send(url, { signal });
    return response.ok ? response.json() : null;
  }
}
