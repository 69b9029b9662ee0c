/*
 * Offers the settings screen opened on its features tab, with an unsaved-profile store of its own.
 */
import { lazyScreen, type Examples } from '../shell/screen-group.ts';
import { createUnsavedProfile } from './settings/use-profile.ts';

export const accountExamples: Examples = {
  screens: {
    'feature-control': lazyScreen(() => import('./settings/settings-workspace.tsx'), {
      initialTab: 'features',
      unsaved: createUnsavedProfile(),
    }),
  },
};
