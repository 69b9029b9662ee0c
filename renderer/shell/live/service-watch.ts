import { createStore, type StoreApi } from 'zustand/vanilla';
import { every, type Clock } from '../../../shared/clock.ts';
import { readObject, type Service } from '../data/service.ts';

const route = '/api/health';
/** An idle window asks nothing else, and would go on showing old figures as if all were well. */
const interval = 5_000;

export const serviceEnded = {
  title: ['Dovra has stopped working.', 'Dovra har slutat arbeta.'],
  text: [
    'Nothing new is loaded or saved. Close Dovra and open it again.',
    'Inget nytt laddas eller sparas. Stäng Dovra och öppna det igen.',
  ],
} as const;

export interface ServiceState {
  ended: boolean;
  /** It still answers, but can store nothing. */
  diskFull: boolean;
  /** What the cloud doesn't have yet can't be kept on this computer either. */
  workAtRisk: boolean;
}

/** Whether the local service has ended. A request without an answer is a reason to ask once more, and no proof. */
export function watchForServiceEnd(service: Service): StoreApi<ServiceState> {
  const state = createStore<ServiceState>(() => ({ ended: false, diskFull: false, workAtRisk: false }));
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

/** Asks the service now and then whether it is there. What comes of it, `watchForServiceEnd` hears. */
export const keepAskingService = (service: Service, clock: Clock, state: StoreApi<ServiceState>) =>
  every(clock, interval, () => {
    const asked = service.send(route).then(readObject);
    asked.then(
      ({ diskFull, workAtRisk }) =>
        state.setState({ diskFull: diskFull === true, workAtRisk: workAtRisk === true }),
      () => undefined,
    );
  });
