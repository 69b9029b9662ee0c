/*
 * Describes the employees and settings screens, whose code is loaded on demand.
 */
import { lazyScreen, type CreateScreenGroup } from '../shell/screen-group.ts';
import { IconSettings, IconUsers } from '../shell/ui/icons.ts';
import { createUnsavedProfile } from './settings/use-profile.ts';

export const accountScreens: CreateScreenGroup = () => {
  // One store for each group, shared by `hasUnsaved` and the settings screen, so that edits made
  // there are noticed here.
  const unsaved = createUnsavedProfile();
  return {
    // A null form means that nothing is waiting to be saved.
    hasUnsaved: () => unsaved.getState().form !== null,
    views: [
      {
        id: 'employees',
        label: ['Employees', 'Personal'],
        Icon: IconUsers,
        Screen: lazyScreen(() => import('./employees/employees-workspace.tsx')),
        ownersOnly: true,
        needsCreator: true,
      },
      {
        id: 'settings',
        label: ['Settings', 'Inställningar'],
        Icon: IconSettings,
        Screen: lazyScreen(() => import('./settings/settings-workspace.tsx'), {
          unsaved,
        }),
        isPersonal: true,
      },
    ],
    examples: async () => (await import('./examples.ts')).accountExamples,
  };
};
