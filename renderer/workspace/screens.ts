/*
 * Puts together the workspace's screens and the state they share, and hands the shell one object
 * to drive them by. The scripts, the desk, the cockpit, the creator form and the link flow are
 * made once per app and passed into the lazily loaded screens, so their state doesn't hang on a
 * screen being mounted. Whether the app shows its shell decides if the desk or the cockpit runs
 * and hears of fans.
 */
import { createElement } from 'react';
import { useStore } from 'zustand';
import { lazyScreen, type CreateScreenGroup } from '../shell/screen-group.ts';
import { CountBadge } from '../shell/ui/count-badge.tsx';
import { IconFileText, IconUserHeart } from '../shell/ui/icons.ts';
import { createCreatorForm } from './creators/creator-form.ts';
import { createLinkFlow } from './creators/link/link-flow.ts';
import { createCockpit } from './cockpit/cockpit.ts';
import { createDesk } from './fansly/desk.ts';
import { FanslyRailLogo } from './pages/fansly-mark.tsx';
import { unreadTotal } from './pages/page-state.ts';
import { createScriptList } from './scripts/script-list.ts';
import { ScriptSendToast } from './sending/script-toast.tsx';

/** The creators' Fansly pages, the scripts that are sent in their chats, and the creators themselves. */
export const workspaceScreens: CreateScreenGroup = (app) => {
  const scripts = createScriptList(app);
  // The order matters from here: the desk needs the scripts, and the link flow needs the form and
  // the desk's pages.
  const desk = createDesk(app, scripts);
  const cockpit = createCockpit(app);
  const form = createCreatorForm();
  const link = createLinkFlow(app, form, desk.pages);
  return {
    views: [
      {
        id: 'fansly',
        label: ['Fansly', 'Fansly'],
        Icon: FanslyRailLogo,
        Screen: lazyScreen(() => import('./fansly/fansly-workspace.tsx'), { desk }),
        // Calls a hook, so it has to be rendered as a component. It then follows the unread total
        // by itself.
        Badge: () => createElement(CountBadge, { count: useStore(desk.pages.states, unreadTotal) }),
        needsCreator: true,
        staysMounted: true,
      },
      {
        id: 'creators',
        label: ['Creators', 'Modeller'],
        Icon: IconUserHeart,
        Screen: lazyScreen(() => import('./creators/creators-workspace.tsx'), { form, link }),
      },
      {
        id: 'scripts',
        label: ['Scripts', 'Scripts'],
        Icon: IconFileText,
        Screen: lazyScreen(() => import('./scripts/scripts-workspace.tsx'), { scripts }),
        needsCreator: true,
      },
    ],
    BrowserLayout: lazyScreen(() => import('./cockpit/browser-cockpit-view.tsx'), { cockpit, scripts }),
    overlays: [() => createElement(ScriptSendToast, { toast: desk.sender.toast })],
    realtime: {
      'fan:update': (fan) => (app.environment.showsShell ? desk.history.hearFan(fan) : cockpit.hearFan(fan)),
    },
    hasUnsaved() {
      const { displayName, handle } = form.getState();
      // What wasn't sent is known to this window alone.
      return Boolean(displayName || handle) || desk.sender.toast.failures.getState().length > 0;
    },
    // Answers whether the reload was used up here. That takes both the Fansly view in front and an
    // element for the creator in front; otherwise nothing is reloaded and the answer is false.
    takeReload() {
      const isInFront =
        app.navigation.state.getState().view === 'fansly' &&
        desk.pages.element(desk.front.getState().creatorId) !== undefined;
      if (isInFront) desk.reloadPage();
      return isInFront;
    },
    whileSignedIn() {
      // Both calls start at once and return the function that stops them. The choice has to agree
      // with the one under "fan:update", or updates would go to the part that wasn't started.
      const stops = [scripts.follow(), app.environment.showsShell ? desk.start() : cockpit.start()];
      return () => stops.forEach((stop) => stop());
    },
    // Imported on demand, so the examples aren't loaded along with the screens.
    examples: async () => (await import('./examples.ts')).workspaceExamples(app.texts()),
  };
};
