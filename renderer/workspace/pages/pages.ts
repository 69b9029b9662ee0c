import { createStore, type StoreApi } from 'zustand/vanilla';
import type { EmbeddedPageElement } from '../../../shared/embedded-page.ts';
import { CHAT_REQUEST, SNAPSHOT_REQUEST, type HostMessage } from '../../../shared/fansly/host-messages.ts';
import type { AppWindow } from '../../shell/app-window.ts';
import { createForwarding } from './forwarding.ts';
import { partitionOf } from './partition.ts';
import { startAddress } from './sections.ts';
import { mergeFanslySnapshot, type PageState } from './page-state.ts';

/** By the creator's id. A page's state is replaced as a whole, so that others' readers notice nothing. */
export type PageStates = Readonly<Record<number, PageState>>;

/** The creators' embedded Fansly pages, and what is known of each. */
export interface FanslyPages {
  states: StoreApi<PageStates>;
  /** None for a page that is signed in to another account than the creator's: nobody works in it. */
  element(creatorId: number): EmbeddedPageElement | undefined;
  /** Signs the page's account out, and leads it to Fansly's sign-in. */
  signInAnew(creatorId: number): Promise<void>;
  /** A page has appeared, or gone with `null`. */
  registerWebview(creatorId: number, element: EmbeddedPageElement | null): void;
  rememberWebviewUrl(creatorId: number, address: string): void;
  handleWebviewMessage(creatorId: number, message: Partial<HostMessage>): void;
  update(creatorId: number, change: (state: PageState) => PageState): void;
  /** Has the page tell at once what it shows. */
  requestSnapshot(creatorId: number): void;
}

export function createFanslyPages(app: AppWindow): FanslyPages {
  const { clock } = app.environment;
  const states = createStore<PageStates>(() => ({}));
  const elements = new Map<number, EmbeddedPageElement>();
  const forward = createForwarding(app);

  const update: FanslyPages['update'] = (creatorId, change) =>
    states.setState((all) => ({ ...all, [creatorId]: change(all[creatorId] ?? {}) }));
  const requestSnapshot = (creatorId: number) => elements.get(creatorId)?.send(SNAPSHOT_REQUEST, {});

  const isOthers = (creatorId: number) =>
    app.notices.state
      .getState()
      .sessions.some((session) => session.creatorId === creatorId && session.status === 'wrong_account');
  // What it has shown until then may have been the other account's.
  app.notices.state.subscribe(() => {
    for (const [id, { sentAt }] of Object.entries(states.getState())) {
      if (sentAt && isOthers(Number(id))) update(Number(id), ({ address }) => ({ address }));
    }
  });

  /** Once the page is there and signed in it can show a chat. */
  function leadToWantedChat(creatorId: number) {
    const { activeCreatorId, wantedChat } = app.navigation.state.getState();
    const element = elements.get(creatorId);
    if (!wantedChat || !element || activeCreatorId !== String(creatorId)) return;
    element.send(CHAT_REQUEST, app.navigation.takeWantedChat());
  }
  app.navigation.state.subscribe(({ wantedChat, activeCreatorId }, before) => {
    if (wantedChat && wantedChat !== before.wantedChat) requestSnapshot(Number(activeCreatorId));
  });

  return {
    states,
    update,
    requestSnapshot,
    element: (creatorId) => (isOthers(creatorId) ? undefined : elements.get(creatorId)),
    async signInAnew(creatorId) {
      await app.environment.bridge.clearFanslyPartition?.(partitionOf(app, creatorId));
      elements.get(creatorId)?.load(startAddress);
    },
    registerWebview(creatorId, element) {
      if (element) elements.set(creatorId, element);
      else {
        elements.delete(creatorId);
        // Its unread chats would count for ever. Where it was, it opens again.
        update(creatorId, ({ address }) => ({ address }));
      }
    },
    rememberWebviewUrl(creatorId, address) {
      update(creatorId, (state) => ({ ...state, address }));
      requestSnapshot(creatorId);
    },
    handleWebviewMessage(creatorId, message) {
      if (isOthers(creatorId)) return;
      if (message.type === 'earnings-api') forward.earnings(creatorId, message.payload ?? message);
      if (message.type !== 'snapshot') return;
      const snapshot = (message as HostMessage<'snapshot'>).payload ?? {};
      forward.snapshot(creatorId, snapshot);
      if (snapshot.loggedInHint) leadToWantedChat(creatorId);
      update(creatorId, (state) => mergeFanslySnapshot(state, snapshot, message.sentAt ?? clock.now()));
    },
  };
}
