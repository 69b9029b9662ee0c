import { IconSettings, IconUsers, type Icon } from '../ui/icons.ts';
import { lazy, type ComponentType } from 'react';
import type { ViewId } from '../state/navigation.ts';

export interface View {
  id: ViewId;
  label: readonly [english: string, swedish: string];
  Icon: Icon;
  /** Loaded when it is first shown. */
  Screen: ComponentType;
  ownersOnly?: boolean;
  /** Locked until the workspace has a creator. */
  needsCreator?: boolean;
}

/** The views of the window, in the order of the rail. */
export const views: readonly View[] = [
  {
    id: 'employees',
    label: ['Employees', 'Personal'],
    Icon: IconUsers,
    Screen: lazy(() => import('../employees/employees-workspace.tsx')),
    ownersOnly: true,
    needsCreator: true,
  },
  {
    id: 'settings',
    label: ['Settings', 'Inställningar'],
    Icon: IconSettings,
    Screen: lazy(() => import('../settings/settings-workspace.tsx')),
  },
];
