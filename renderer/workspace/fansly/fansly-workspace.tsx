import { useStore } from 'zustand';
import { useAppWindow, useCreators, usePreferences } from '../../shell/window-context.tsx';
import { ChatTools } from '../chat-tools/chat-tools.tsx';
import { FanCommercePanel } from '../history/fan-commerce-panel.tsx';
import { partitionOf } from '../pages/front.ts';
import { startAddress } from '../pages/sections.ts';
import { FanslyWebviewHost } from '../pages/webview-host.tsx';
import { CreatorBrowserList } from './creator-browser-list.tsx';
import type { Desk } from './desk.ts';
import styles from './fansly-workspace.module.css';
import { OnlineFansDialog } from './online-fans-dialog.tsx';
import { DeskProvider, useDesk, useFront, usePage } from './use-desk.ts';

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
        <OnlineFans />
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
  const { state, emojis } = useDesk();
  const { creatorId, chat } = useFront();
  const { features } = usePreferences();
  const open = useStore(state, ({ chatTool }) => chatTool);
  const top = usePage(creatorId, ({ composerRect }) => composerRect?.top);
  const height = usePage(creatorId, ({ composerRect }) => composerRect?.viewportHeight);
  if (!chat) return null;
  return (
    <ChatTools
      offers={{ scripts: false, emojis: features.chatEmojiButton }}
      composer={{ top, viewportHeight: height }}
      open={open}
      onOpen={(chatTool) => state.setState({ chatTool })}
      emojis={emojis}
      scriptsPanel={null}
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

function OnlineFans() {
  const { state } = useDesk();
  const { navigation } = useAppWindow();
  const isOpen = useStore(state, ({ onlineFansOpen }) => onlineFansOpen);
  // The workspace is there under other views too, and a dialog would lie over them.
  const isInView = useStore(navigation.state, ({ view }) => view === 'fansly');
  return isOpen && isInView && <OnlineFansDialog />;
}
