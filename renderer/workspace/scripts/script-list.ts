import type { ScriptRow } from '../../../shared/scripts.ts';
import type { AppWindow } from '../../shell/app-window.ts';
import { fetchAllPages } from '../../shell/data/pages.ts';
import { createResource, type Resource } from '../../shell/data/resource.ts';

/** The scripts of the chosen creator, or of all: the scripts workspace and the chats show the same list. */
export interface ScriptList {
  state: Resource<ScriptRow[]>['state'];
  /** Reads the list for every choice of a creator until the function returned is called. */
  follow(): () => void;
  /** Fails with a sentence when the list can't be read; the old one stays. */
  reload(): Promise<void>;
}

export function createScriptList({ service, cache, navigation, texts }: AppWindow): ScriptList {
  const scripts = createResource<ScriptRow[]>(service, cache, []);
  const scope = () => navigation.state.getState().activeCreatorId;
  const address = () => `/api/scripts?creatorId=${encodeURIComponent(scope())}`;

  return {
    state: scripts.state,
    follow() {
      let followed = '';
      const load = () => {
        if (scope() === followed) return;
        followed = scope();
        // One creator's scripts must not stand beside another's chat, should hers fail to load.
        scripts.forget();
        void scripts.load(address());
      };
      load();
      const stop = navigation.state.subscribe(load);
      return () => {
        stop();
        scripts.cancel();
      };
    },
    async reload() {
      const asked = address();
      const { payload } = await fetchAllPages<ScriptRow>(service, asked);
      if (!payload) throw new Error(texts().t('scriptLoadFailed'));
      cache.set(asked, payload);
      if (asked === address()) scripts.set(payload);
    },
  };
}
