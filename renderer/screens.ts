import { accountScreens } from './account/screens.ts';
import { agentScreens } from './agent/screens.ts';
import { analyticsScreens } from './analytics/screens.tsx';
import type { CreateScreenGroup } from './shell/screen-group.ts';
import { workspaceScreens } from './workspace/screens.ts';

/** Every folder of screens, with what it adds to the window. */
export const screenGroups: readonly CreateScreenGroup[] = [
  accountScreens,
  agentScreens,
  workspaceScreens,
  analyticsScreens,
];
