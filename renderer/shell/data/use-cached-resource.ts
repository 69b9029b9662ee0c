import { useEffect, useState } from 'react';
import { useStore } from 'zustand';
import { useAppWindow } from '../window-context.tsx';
import { createResource, type Resource } from './resource.ts';

/** A screen's value that follows its address and is remembered by it for as long as the page lives. */
export function useCachedResource<Value>(url: string, initial: Value): [Value, Resource<Value>['set']] {
  const { service, cache } = useAppWindow();
  const [resource] = useState(() => createResource(service, cache, initial, url));
  useEffect(() => {
    void resource.load(url);
    return () => resource.cancel();
  }, [resource, url]);
  return [useStore(resource.state, ({ value }) => value), (update) => resource.set(update)];
}
