import { createElement, lazy, type ComponentType } from 'react';
import type { AppWindow } from './app-window.ts';
import type { RealtimeHandlers } from './live/realtime.ts';
import type { Identity } from './live/while-signed-in.ts';
import { viewIds, type ViewId } from './state/navigation.ts';
import type { Icon } from './ui/icons.ts';
import { MissingScreen } from './views/missing-screen.tsx';

/**
 * What one folder of screens adds to the window. The shell knows its screens only through this, and they know each
 * other only through the window's navigation: `navigation.show('scripts')`, `openFansly`, `openAnalysis`.
 *
 * The function that makes a group runs once, when the window starts. State that has to outlast a change of view is made
 * there and handed on with `lazyScreen`. `screen-group.test.tsx` shows a whole group at work.
 */
export type CreateScreenGroup = (app: AppWindow) => ScreenGroup;

export interface ScreenGroup {
  views: readonly View[];
  /** Lie over every view for as long as somebody is signed in, such as a dialog that opens by itself. */
  overlays?: readonly ComponentType[];
  /** Takes the place of all views in a browser on another machine's address. */
  BrowserLayout?: ComponentType;
  /** What the service pushes. Only owners are admitted to the channel. */
  realtime?: RealtimeHandlers;
  /**
   * Starts what runs while somebody is signed in, whatever the view, and answers how to stop it. It starts anew for
   * another user or agency. The desktop shell's signals are subscribed to here, at `app.environment.bridge`.
   */
  whileSignedIn?(identity: Identity): (() => void) | void;
  /** Whether something typed would be lost with the page. Open dialogs are known without it. */
  hasUnsaved?(): boolean;
  /** The user asks for a fresh page. A group that answers true gives them one of its own. */
  takeReload?(): boolean;
  /** What preview mode shows of the group. Only loaded there. */
  examples?(): Promise<Examples>;
}

/** Built-in data, with which a group's screens can be looked at without an account. */
export interface Examples {
  /** The service's answers to the screens' requests, by method and path: `GET /api/dashboard`. */
  answers?: Record<string, unknown>;
  /** What the address can ask for by `screen=`: a view as it is, or a screen of its own. */
  screens: Record<string, ViewId | ComponentType>;
}

export interface View {
  id: ViewId;
  label: readonly [english: string, swedish: string];
  Icon: Icon;
  Screen: ComponentType;
  /** Stands at the rail's entry, such as a `CountBadge`. */
  Badge?: ComponentType;
  ownersOnly?: boolean;
  /** Locked until the workspace has a creator. */
  needsCreator?: boolean;
  /** About the user's own account: of use to a manager without a creator, who reads elsewhere what is missing. */
  isPersonal?: boolean;
  /**
   * The screen is there from the sign-in to the sign-out. While another view shows, it keeps a size out of sight, so
   * that pages embedded in it are never loaded again. It decides itself when it has nothing to show.
   */
  staysMounted?: boolean;
}

/** A screen whose code is loaded when it is first shown, with what its group hands to it. */
export const lazyScreen = <Props extends object>(
  load: () => Promise<{ default: ComponentType<Props> }>,
  ...[props]: object extends Props ? [Props?] : [Props]
): ComponentType =>
  lazy(async () => {
    const loaded = await load().catch(() => null);
    if (!loaded) return { default: MissingScreen };
    return { default: () => createElement(loaded.default, props as Props) };
  });

/** All views, in the order of the rail. */
export const viewsOf = (groups: readonly ScreenGroup[]): View[] =>
  groups.flatMap(({ views }) => views).sort((a, b) => viewIds.indexOf(a.id) - viewIds.indexOf(b.id));
