import type { CreateScreenGroup } from '../shell/screen-group.ts';
import { createScriptList } from './scripts/script-list.ts';

/** The creators' Fansly pages, the scripts that are sent in their chats, and the creators themselves. */
export const workspaceScreens: CreateScreenGroup = (app) => {
  const scripts = createScriptList(app);
  return {
    views: [],
    whileSignedIn: () => scripts.follow(),
  };
};
