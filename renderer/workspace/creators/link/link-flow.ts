/**
 * Signs a creator in to Fansly in a page of the window, and then stores what came of it. A new creator signs in in a
 * session of its own, the link session: only when that works is the creator stored and the sign-in carried over. Left
 * unfinished, the link session is emptied, so that no sign-in stays behind that nobody knows of.
 */
import { createStore, type StoreApi } from 'zustand/vanilla';
import { every, type Timer } from '../../../../shared/clock.ts';
import type { CreatorWithStats } from '../../../../shared/creators.ts';
import type { EmbeddedPageElement } from '../../../../shared/embedded-page.ts';
import type { FanslyAccount } from '../../../../shared/fansly/account.ts';
import { SNAPSHOT_REQUEST, type HostMessage } from '../../../../shared/fansly/host-messages.ts';
import { linkPartitionName } from '../../../../shared/fansly/partitions.ts';
import { fanslySite } from '../../../../shared/fansly/site.ts';
import type { AppWindow } from '../../../shell/app-window.ts';
import { messageOf } from '../../../shell/data/service.ts';
import {
  createCreator,
  dataImageUrlOnly,
  emptyCreatorForm,
  type CreatorForm,
  type CreatorFormStore,
} from '../creator-form.ts';
import { partitionOf, sessionNamespaceOf } from '../../pages/partition.ts';
import type { FanslyPages } from '../../pages/pages.ts';
import { startAddress } from '../../pages/sections.ts';
import { accountFault } from './account-fault.ts';
import { isFanslyLoginPath, isLinkReady, type LinkPage } from './link-ready.ts';

const pollInterval = 1_500;
/** Fansly's page gets this long to settle in the creator's own session. */
const syncDelay = 6_000;

export interface LinkTarget {
  name: string;
  /** Tells one opening of the dialog from the next. */
  sessionId: string;
  /** Where the user signs in. */
  partition: string;
  startPage: string;
  /** For a new creator. */
  draft: CreatorForm | null;
  /** Null until a new creator is stored. */
  creator: CreatorWithStats | null;
}

export interface LinkState extends LinkPage {
  target: LinkTarget | null;
  busy: boolean;
  error: string;
  /** The account that was signed in when the user finished, and can't or shouldn't be hers. */
  refused: FanslyAccount | null;
}

export interface LinkFlow {
  state: StoreApi<LinkState>;
  openLinkDialog(target: CreatorForm | CreatorWithStats): Promise<void>;
  /** Closes the dialog of that opening. A finish that is under way goes on. */
  close(sessionId: string): void;
  /** An account that isn't the one she had is asked about once. */
  completeCreatorLink(): Promise<void>;
  /** Signs the account out that is signed in in the dialog's page. */
  signInAnew(): Promise<void>;
  registerPage(element: EmbeddedPageElement | null): void;
  hear(message: Partial<HostMessage>): void;
  navigated(address: string): void;
}

const unknownPage: LinkPage = { prepared: false, url: '', signedIn: false, hasAuthSession: false };

export function createLinkFlow(
  app: AppWindow,
  form: CreatorFormStore,
  pages: Pick<FanslyPages, 'element'>,
): LinkFlow {
  const { environment, navigation, texts, workspace } = app;
  const { bridge, clock } = environment;
  const state = createStore<LinkState>(() => ({
    target: null,
    busy: false,
    error: '',
    refused: null,
    ...unknownPage,
  }));
  const isOpen = ({ sessionId }: LinkTarget) => state.getState().target?.sessionId === sessionId;
  let element: EmbeddedPageElement | null = null;
  let polling: Timer | undefined;
  /** Link sessions to empty once the page has gone: until then it would write to its own again. */
  const left: string[] = [];

  async function clearSession(partition: string) {
    try {
      await bridge.clearFanslyPartition?.(partition);
    } catch (error) {
      console.warn(`Could not clear the Fansly session ${partition}`, error);
    }
  }

  /** A stored creator's own session is never emptied. */
  function leaveSession({ draft, partition }: LinkTarget) {
    if (!draft) return;
    if (element) left.push(partition);
    else void clearSession(partition);
  }

  function drop() {
    polling?.cancel();
    state.setState({ target: null, refused: null, ...unknownPage });
  }

  function poll(target: LinkTarget) {
    element?.send(SNAPSHOT_REQUEST, {});
    void bridge.checkFanslyPartitionSession?.(target.partition).then(
      ({ hasAuthSession }) => isOpen(target) && state.setState({ hasAuthSession }),
      () => undefined,
    );
  }

  async function migrateLinkSession({ partition }: LinkTarget, creatorId: number) {
    const { say } = texts();
    if (!bridge.migrateFanslyPartition) {
      throw new Error(
        say('Dovra could not secure the Fansly session', 'Dovra kunde inte säkra Fansly-sessionen'),
      );
    }
    const session = await bridge.migrateFanslyPartition(partition, partitionOf(app, creatorId), creatorId);
    if (session?.ok && session.hasAuthSession) return;
    throw new Error(
      say(
        'Fansly session could not be verified. Sign in again and try once more.',
        'Fansly-sessionen kunde inte verifieras. Logga in igen och försök på nytt.',
      ),
    );
  }

  async function storeDraft(target: LinkTarget, draft: CreatorForm, account: FanslyAccount | undefined) {
    const source = { connectionStatus: 'manual', connectionSource: 'webview' };
    // Fansly knows better than who typed it.
    const handle = account?.username || draft.handle;
    const creator = await createCreator(app, { ...draft, handle }, source);
    form.setState(emptyCreatorForm);
    // Should a later step fail, the next attempt must not store the creator again.
    if (isOpen(target)) state.setState({ target: { ...target, creator } });
    return creator;
  }

  return {
    state,
    async openLinkDialog(wanted) {
      const sessionId = globalThis.crypto?.randomUUID?.() ?? `link-${clock.millis()}`;
      const stored = 'id' in wanted ? wanted : null;
      const target: LinkTarget = {
        name: (stored ? stored.display_name || stored.handle : (wanted as CreatorForm).displayName) ?? '',
        sessionId,
        partition: stored
          ? partitionOf(app, stored.id)
          : linkPartitionName(sessionNamespaceOf(app), sessionId),
        startPage: `${fanslySite.webOrigin}/${stored ? 'home' : ''}`,
        draft: stored ? null : (wanted as CreatorForm),
        creator: stored,
      };
      polling?.cancel();
      state.setState({ target, error: '', refused: null, ...unknownPage });
      if (target.draft) await clearSession(target.partition);
      if (!isOpen(target)) return;
      state.setState({ prepared: true });
      poll(target);
      polling = every(clock, pollInterval, () => poll(target));
    },
    close(sessionId) {
      const { target, busy } = state.getState();
      if (target?.sessionId !== sessionId) return;
      drop();
      if (!busy) leaveSession(target);
    },
    async completeCreatorLink() {
      const { target, busy } = state.getState();
      if (!target || busy) return;
      if (!isLinkReady(state.getState(), bridge)) {
        state.setState({ error: texts().t('linkRequiresLoginError') });
        return;
      }
      state.setState({ busy: true, error: '' });
      try {
        const session = await bridge.checkFanslyPartitionSession?.(target.partition);
        const account = session?.account;
        const fault =
          account &&
          accountFault(
            {
              account,
              creator: target.creator,
              creators: workspace.creators.state.getState().value,
              isMeant: state.getState().refused?.id === account.id,
            },
            texts(),
          );
        if (fault) {
          state.setState({ busy: false, error: fault, refused: account });
          if (!isOpen(target)) leaveSession(target);
          return;
        }
        const creator = target.creator ?? (await storeDraft(target, target.draft!, account));
        await migrateLinkSession(target, creator.id);
        // It opened as soon as the creator was stored, and still shows Fansly's login.
        pages.element(creator.id)?.load(startAddress);
        // Employees connect creators too, but only owners may change them.
        if (target.draft) {
          const avatarUrl = dataImageUrlOnly(target.draft.avatarUrl) || creator.avatar_url || null;
          await workspace.updateCreator(creator.id, { avatarUrl });
        } else {
          await workspace.reloadCreators();
        }
        if (isOpen(target)) drop();
        leaveSession(target);
        state.setState({ busy: false });
        navigation.openFansly(creator.id);
        clock.after(syncDelay, () => void bridge.requestCreatorSync?.().catch(() => undefined));
      } catch (error) {
        const fallback = texts().say('Could not link creator', 'Kunde inte koppla modellen');
        state.setState({ busy: false, error: messageOf(error, fallback) });
        if (!isOpen(target)) leaveSession(target);
      }
    },
    async signInAnew() {
      const { target, busy } = state.getState();
      if (!target || busy) return;
      await clearSession(target.partition);
      if (!isOpen(target)) return;
      state.setState({ error: '', refused: null, signedIn: false, hasAuthSession: false });
      element?.load(target.startPage);
    },
    registerPage(page) {
      element = page;
      // Its fields are what the dialog was opened for.
      page?.focusPage();
      if (!page) left.splice(0).forEach((partition) => void clearSession(partition));
    },
    hear({ type, payload }) {
      if (type !== 'snapshot' || !payload) return;
      const { url, verifiedLoggedIn, loggedInHint } = payload as HostMessage<'snapshot'>['payload'];
      state.setState((known) => ({
        url: url || known.url,
        // The host's own message says nothing of it.
        signedIn: loggedInHint === undefined ? known.signedIn : verifiedLoggedIn || loggedInHint,
      }));
    },
    navigated(url) {
      state.setState(isFanslyLoginPath(url) ? { url, signedIn: false } : { url });
      if (!isFanslyLoginPath(url)) element?.send(SNAPSHOT_REQUEST, {});
    },
  };
}
