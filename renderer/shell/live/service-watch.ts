import { createStore, type StoreApi } from 'zustand/vanilla';
import type { Service } from '../data/service.ts';

const route = '/api/health';

/** Whether the local service has ended. A request without an answer is a reason to ask once more, and no proof. */
export function watchForServiceEnd(service: Service): StoreApi<{ ended: boolean }> {
  const state = createStore(() => ({ ended: false }));
  let asking = false;
  service.observe((outcome) => {
    if ('status' in outcome) {
      if (state.getState().ended) state.setState({ ended: false });
      return;
    }
    if (asking || state.getState().ended) return;
    asking = true;
    service
      .send(route)
      .catch(() => state.setState({ ended: true }))
      .finally(() => (asking = false));
  });
  return state;
}
