import { createStore, type StoreApi } from 'zustand/vanilla';
import type { AppWindow } from '../../shell/app-window.ts';
import { createEmojis, type Emojis } from '../chat-tools/emojis.ts';
import { createFanHistory, type FanHistory } from '../history/fan-history.ts';
import { createFront, type Front } from '../pages/front.ts';
import { isSameChat } from '../pages/open-chat.ts';
import { createFanslyPages, type FanslyPages } from '../pages/pages.ts';
import { runInPage } from '../pages/run-in-page.ts';
import { typedText } from '../pages/typed-text.ts';
import { fanslySnapshotPollEffect } from '../pages/probe.ts';
import type { ScriptRow } from '../../../shared/scripts.ts';
import type { OpenChat, ScriptDraft } from '../scripts/chat-scripts.ts';
import type { ScriptList } from '../scripts/script-list.ts';
import { createScriptSender, type ScriptSender } from '../sending/script-sender.ts';

/** What the workspace remembers while other views show. */
export interface DeskState {
  search: string;
  menuOpen: boolean;
  /** The section last chosen in the menu. */
  lastSection: string;
  onlineFansOpen: boolean;
  /** Each width of the window has a choice of its own. */
  historyCollapsed: { wide: boolean; narrow: boolean };
  /** At most one of them is open. */
  chatTool: 'scripts' | 'emojis' | null;
  scriptSearch: string;
  /** The script that is about to be sent, and the chat for which it was picked. */
  preview: { chat: OpenChat; script: ScriptRow; unsent?: ScriptDraft } | null;
}

/** Where staff work in the creators' Fansly pages: the pages, the chat in front, and what helps in it. */
export interface Desk {
  pages: FanslyPages;
  front: StoreApi<Front>;
  history: FanHistory;
  sender: ScriptSender;
  emojis: Emojis;
  scripts: ScriptList;
  state: StoreApi<DeskState>;
  openScriptPreview: (script: ScriptRow) => void;
  /** Gives the page in front a fresh start, after a question when that would lose a message or half of one. */
  reloadPage: () => void;
  /** Sends what the preview holds. What fails is there again when its script is next picked in that chat. */
  sendPreview: (chat: OpenChat, draft: ScriptDraft) => Promise<boolean>;
  start(): () => void;
}

const MOST_UNSENT = 20;
const ANSWER_MS = 1_000;

export function createDesk(app: AppWindow, scripts: ScriptList): Desk {
  const { navigation, preferences, environment } = app;
  const pages = createFanslyPages(app);
  const front = createFront(app, pages);
  const history = createFanHistory(app, front);
  const state = createStore<DeskState>(() => ({
    search: '',
    menuOpen: false,
    lastSection: 'home',
    onlineFansOpen: false,
    historyCollapsed: { wide: false, narrow: true },
    chatTool: null,
    scriptSearch: '',
    preview: null,
  }));

  /** In the workspace the creator in front is the chosen one, for every screen and for good. */
  const chooseCreator = () => {
    const { view, activeCreatorId } = navigation.state.getState();
    const { creatorId } = front.getState();
    if (view === 'fansly' && creatorId && activeCreatorId !== String(creatorId))
      navigation.selectCreator(creatorId);
  };
  const closeChatTool = () => {
    const { chatTool } = state.getState();
    const { chatScriptsButton, chatEmojiButton } = preferences.state.getState().features;
    const isOffered = chatTool === 'scripts' ? chatScriptsButton : chatEmojiButton;
    if (chatTool && !(isOffered && front.getState().chat)) state.setState({ chatTool: null });
  };

  const followPreview = () => {
    const { preview } = state.getState();
    const { chat } = front.getState();
    if (preview && chat && chat !== preview.chat && isSameChat(preview.chat, chat))
      state.setState({ preview: { ...preview, chat } });
  };

  const sender = createScriptSender(app, { pages, front, scripts });
  let unsent: { chat: OpenChat; draft: ScriptDraft }[] = [];
  const isFor = (chat: OpenChat, script: ScriptRow) => (entry: (typeof unsent)[number]) =>
    entry.draft.script.id === script.id && isSameChat(entry.chat, chat);

  return {
    pages,
    front,
    history,
    sender,
    emojis: createEmojis(app, pages, front),
    scripts,
    state,
    openScriptPreview(script) {
      const { chat } = front.getState();
      if (!chat) return;
      const draft = unsent.find(isFor(chat, script))?.draft;
      state.setState({ preview: { chat, script, unsent: draft }, chatTool: null });
    },
    reloadPage() {
      const { creatorId } = front.getState();
      const page = pages.element(creatorId);
      if (!page) return;
      const { say } = app.texts();
      const asked = runInPage(page, typedText).catch(() => '');
      // A page that hangs can't tell, and needs the reload most.
      const silence = new Promise<string>(
        (resolve) => void environment.clock.after(ANSWER_MS, () => resolve('')),
      );
      void Promise.race([asked, silence]).then((typed) => {
        const isSending = sender.isSending(creatorId);
        app.reload.reloadWhen(typed !== '' || isSending, {
          title: say('Reload the Fansly page?', 'Ladda om Fansly-sidan?'),
          text: isSending
            ? say(
                'A message is still being sent. It may not arrive.',
                'Ett meddelande håller på att skickas. Det kanske inte kommer fram.',
              )
            : say('What stands in its message field is lost.', 'Det som står i meddelandefältet försvinner.'),
          reload: () => page.reload(),
          // Whoever was writing there goes on.
          onClosed: () => page.focusPage(),
        });
      });
    },
    async sendPreview(chat, draft) {
      const isSent = await sender.sendScriptToOpenChat(chat, draft, () => state.setState({ preview: null }));
      const isThis = isFor(chat, draft.script);
      unsent = unsent.filter((entry) => !isThis(entry)).slice(-MOST_UNSENT);
      if (!isSent) unsent.push({ chat, draft });
      return isSent;
    },
    start() {
      chooseCreator();
      const stops = [
        navigation.state.subscribe(chooseCreator),
        front.subscribe(chooseCreator),
        front.subscribe(closeChatTool),
        front.subscribe(followPreview),
        preferences.state.subscribe(closeChatTool),
        history.start(),
      ];
      if (environment.bridge.webviewPreloadPath) stops.push(fanslySnapshotPollEffect(app, pages, front));
      return () => stops.forEach((stop) => stop());
    },
  };
}
