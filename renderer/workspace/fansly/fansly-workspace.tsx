import { lazy, Suspense } from 'react';
import { useStore } from 'zustand';
import { useAppWindow, useCreators, usePreferences } from '../../shell/window-context.tsx';
import { ChatTools } from '../chat-tools/chat-tools.tsx';
import { FanCommercePanel } from '../history/fan-commerce-panel.tsx';
import { partitionOf } from '../pages/front.ts';
import { startAddress } from '../pages/sections.ts';
import { FanslyWebviewHost } from '../pages/webview-host.tsx';
import { ChatScriptsPanel } from '../scripts/chat-scripts-panel.tsx';
import { CreatorBrowserList } from './creator-browser-list.tsx';
import type { Desk } from './desk.ts';
import styles from './fansly-workspace.module.css';
import { OnlineFansDialog } from './online-fans-dialog.tsx';
import { DeskProvider, useDesk, useFront, usePage } from './use-desk.ts';

const ScriptSendPreview = lazy(() => import('../scripts/script-send-preview.tsx'));

/** Every shown creator's Fansly page, one in front, with what helps in its chats. */
export default function FanslyWorkspaceView({ desk }: { desk: Desk }) {
  const { visible } = useCreators();
  const { environment, navigation } = useAppWindow();
  const isInView = useStore(navigation.state, ({ view }) => view === 'fansly');
  // Out of view it only stays for the pages in it, which a plain browser doesn't have.
  const keepsPages = Boolean(environment.bridge.webviewPreloadPath);
  if (visible.length === 0 || !(isInView || keepsPages)) return null;
  return (
    <DeskProvider value={desk}>
      <div className={styles.workspace}>
        <CreatorBrowserList />
        <div className={styles.stage}>
          <PageStack />
          <OpenChatTools />
        </div>
        <OpenChatHistory />
        {isInView && <Dialogs />}
      </div>
    </DeskProvider>
  );
}

function PageStack() {
  const { pages } = useDesk();
  const app = useAppWindow();
  const { visible } = useCreators();
  const { creatorId } = useFront();
  return visible.map(({ id }) => (
    <FanslyWebviewHost
      key={id}
      active={id === creatorId}
      src={pages.states.getState()[id]?.address || startAddress}
      partition={partitionOf(app, id)}
      registerRef={(element) => pages.registerWebview(id, element)}
      onSnapshot={(message) => pages.handleWebviewMessage(id, message)}
      onNavigate={(address) => pages.rememberWebviewUrl(id, address)}
    />
  ));
}

function OpenChatTools() {
  const { state, emojis, scripts, openScriptPreview } = useDesk();
  const { navigation } = useAppWindow();
  const { creatorId, chat } = useFront();
  const { features } = usePreferences();
  const { chatTool: open, scriptSearch } = useStore(state);
  const top = usePage(creatorId, ({ composerRect }) => composerRect?.top);
  const height = usePage(creatorId, ({ composerRect }) => composerRect?.viewportHeight);
  if (!chat) return null;
  return (
    <ChatTools
      offers={{ scripts: features.chatScriptsButton, emojis: features.chatEmojiButton }}
      composer={{ top, viewportHeight: height }}
      open={open}
      onOpen={(chatTool) => state.setState({ chatTool })}
      emojis={emojis}
      scriptsPanel={
        <ChatScriptsPanel
          scripts={scripts}
          query={scriptSearch}
          setQuery={(query) => state.setState({ scriptSearch: query })}
          onPick={openScriptPreview}
          onMore={() => {
            state.setState({ chatTool: null });
            navigation.show('scripts');
          }}
        />
      }
    />
  );
}

function OpenChatHistory() {
  const { history, state } = useDesk();
  const { chat } = useFront();
  const { features } = usePreferences();
  const shown = useStore(history.state);
  const collapsed = useStore(state, ({ historyCollapsed }) => historyCollapsed);
  if (!chat || !features.fanEarningsPanel) return null;
  return (
    <FanCommercePanel
      chat={chat}
      history={shown}
      collapsed={collapsed}
      onToggle={() => state.setState({ historyCollapsed: !collapsed })}
    />
  );
}

/** The workspace is there under other views too, where its dialogs would lie over them. */
function Dialogs() {
  const { state, sendPreview } = useDesk();
  const { onlineFansOpen, preview } = useStore(state);
  const closePreview = () => state.setState({ preview: null });
  return (
    <>
      {onlineFansOpen && <OnlineFansDialog />}
      {preview && (
        <Suspense>
          <ScriptSendPreview
            {...preview}
            send={(draft) => sendPreview(preview.chat, draft)}
            onClose={closePreview}
          />
        </Suspense>
      )}
    </>
  );
}
