/*
 * Lays out the Fansly workspace: the list of creators, a stage with their stacked pages, and the
 * fan history beside it. One desk is handed down through a context, and the parts read from it who
 * is in front, which chat is open and what the user has folded or opened. Every visible creator
 * has a mounted page, and a change of front only moves the active flag from one to another. The
 * workspace can stay mounted while another view shows, but its dialogs are then left out.
 */
import { Button } from '@mantine/core';
import { useMediaQuery } from '@mantine/hooks';
import { lazy, Suspense, useEffect, useState } from 'react';
import { useStore } from 'zustand';
import { useTexts } from '../../shell/texts/texts.tsx';
import { useAppWindow, useCreators, usePreferences } from '../../shell/window-context.tsx';
import { CHAT_TOOLS_HEIGHT, ChatTools } from '../chat-tools/chat-tools.tsx';
import { makeRoom } from '../chat-tools/make-room.ts';
import { FanCommercePanel, NoChatPanel } from '../history/fan-commerce-panel.tsx';
import { partitionOf } from '../pages/partition.ts';
import { runInPage } from '../pages/run-in-page.ts';
import { startAddress } from '../pages/sections.ts';
import { StageMessage } from '../pages/stage-message.tsx';
import { FanslyWebviewHost } from '../pages/webview-host.tsx';
import { ChatScriptsPanel } from '../scripts/chat-scripts-panel.tsx';
import { CreatorBrowserList } from './creator-browser-list.tsx';
import type { Desk } from './desk.ts';
import styles from './fansly-workspace.module.css';
import { OnlineFansDialog } from './online-fans-dialog.tsx';
import { WrongAccount } from './wrong-account.tsx';
import { DeskProvider, useDesk, useFront, usePage } from './use-desk.ts';

/**
 * Loaded when a preview is first drawn. Until then the Suspense around it shows nothing, as it has
 * no fallback.
 */
const ScriptSendPreview = lazy(() => import('../scripts/script-send-preview.tsx'));

/** Every shown creator's Fansly page, one in front, with what helps in its chats. */
export default function FanslyWorkspaceView({ desk }: { desk: Desk }) {
  const { visible } = useCreators();
  const { environment, navigation } = useAppWindow();
  // Reads a boolean, so changes of the navigation that keep the view in or out of Fansly don't
  // redraw the whole workspace from here.
  const isInView = useStore(navigation.state, ({ view }) => view === 'fansly');
  // Out of view it only stays for the pages in it, which a plain browser doesn't have.
  const keepsPages = Boolean(environment.bridge.webviewPreloadPath);
  // Out of view with a preload path and two visible creators it goes on to draw the workspace. Out
  // of view with none visible, or without that path, it draws nothing. The message for an empty
  // list is thus reached only in view.
  if (!isInView && (!keepsPages || visible.length === 0)) return null;
  if (visible.length === 0) return <NoVisibleCreator />;
  return (
    <DeskProvider value={desk}>
      <div className={styles.workspace}>
        <CreatorBrowserList />
        <div className={styles.stage}>
          <PageStack />
          <AbsentCreator />
          <OpenChatTools />
          <WrongAccount />
        </div>
        <OpenChatHistory />
        {isInView && <Dialogs />}
      </div>
    </DeskProvider>
  );
}

/**
 * Stands outside the DeskProvider, so useDesk would throw in here.
 */
function NoVisibleCreator() {
  const { t } = useTexts();
  const { navigation } = useAppWindow();
  return (
    <div className={styles.stage}>
      <StageMessage>
        <h2>{t('noVisibleCreatorSession')}</h2>
        <p>{t('noVisibleCreatorSessionBody')}</p>
        <Button onClick={() => navigation.show('creators')}>{t('creators')}</Button>
      </StageMessage>
    </div>
  );
}

/** Somebody asked for a creator without an open page. Another's in its place would be taken for theirs. */
function AbsentCreator() {
  const { say, t } = useTexts();
  const { navigation } = useAppWindow();
  const { creatorId } = useFront();
  // The navigation keeps the choice as a string, which is why the id is turned into one before
  // they are compared. A choice that matches no kept creator, such as 'all', leaves the general
  // word as the name.
  const wanted = useStore(navigation.state, ({ activeCreatorId }) => activeCreatorId);
  const creator = useCreators().kept.find(({ id }) => String(id) === wanted);
  // An id of 0 means that nobody is in front. Any other id has its page on the stage, and this
  // message would lie over it.
  if (creatorId) return null;
  const name = creator?.display_name || creator?.handle || t('creator');
  return (
    <StageMessage>
      <h2>{say(`${name} isn’t shown here`, `${name} visas inte här`)}</h2>
      <p>
        {say(
          'This creator is hidden or paused. Show the creator again under Creators, or choose another from the list.',
          'Modellen är dold eller pausad. Visa den igen under Modeller, eller välj en annan i listan.',
        )}
      </p>
      <Button onClick={() => navigation.show('creators')}>{t('creators')}</Button>
    </StageMessage>
  );
}

function PageStack() {
  const { pages } = useDesk();
  const app = useAppWindow();
  const { visible } = useCreators();
  const { creatorId } = useFront();
  // Pages open in their order, and twenty take a while: whom the user works with comes first. The order then stays, since
  // a page that moves in the document loads anew.
  const [first] = useState(creatorId);
  // Only the creator in front at the first draw is moved up: with 1, 2, 3 visible and first at 3
  // the order is 3, 1, 2. The sort is stable, so the others keep their order, and a first of 0
  // matches nobody and changes nothing. Sorting by the current creatorId instead would move pages
  // at each switch and reload them.
  const pagesInOrder = visible.toSorted(
    (one, other) => Number(other.id === first) - Number(one.id === first),
  );
  // The address is read with getState and not subscribed to, so a page that moves to another
  // address doesn't redraw the stack by that alone. The id as key ties each host to its creator
  // when others come or go.
  return pagesInOrder.map(({ id }) => (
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
  const { pages, state, emojis, scripts, openScriptPreview } = useDesk();
  const { navigation } = useAppWindow();
  const { creatorId, chat } = useFront();
  const { features } = usePreferences();
  const { chatTool: open, scriptSearch } = useStore(state);
  // Three separate reads of plain values instead of one of the whole box: a report that brings a
  // new but equal box then changes nothing here, and the effect below doesn't run again.
  const top = usePage(creatorId, ({ composerRect }) => composerRect?.top);
  const height = usePage(creatorId, ({ composerRect }) => composerRect?.viewportHeight);
  // The horizontal centre of the composer: left 300 and width 400 give 500. Without a box it stays
  // undefined.
  const middle = usePage(creatorId, ({ composerRect: box }) => box && box.left + box.width / 2);
  const isOffered = Boolean(chat) && (features.chatScriptsButton || features.chatEmojiButton);
  // Runs again when the creator, the chat or the composer's place changes, because the room is
  // made inside the page for one spot. It waits until the page can run code and the box is known.
  // The spot lies 24 above the composer's top, so a top of 600 is passed as 576. A failed call is
  // dropped, and the tools are drawn regardless.
  useEffect(() => {
    const page = pages.element(creatorId);
    if (isOffered && page?.run && top && middle) {
      void runInPage(page, makeRoom, middle, top - 24, CHAT_TOOLS_HEIGHT).catch(() => undefined);
    }
  }, [pages, creatorId, chat?.groupId, isOffered, top, middle]);
  // Stands below the hooks, which must run in the same order at each draw, with a chat or without.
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
            // The desk outlives this view, so a panel left open here would still be open on the
            // return.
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
  // In a narrow or zoomed window the chat comes first.
  const width = useMediaQuery('(width < 1080px)', false, { getInitialValueInEffect: false })
    ? 'narrow'
    : 'wide';
  const collapsed = useStore(state, ({ historyCollapsed }) => historyCollapsed[width]);
  if (!features.fanEarningsPanel) return null;
  // Writes the choice for the current width alone: folding the panel at 1000px leaves the one for
  // wide windows as it was.
  const onToggle = () =>
    state.setState(({ historyCollapsed }) => ({
      historyCollapsed: { ...historyCollapsed, [width]: !collapsed },
    }));
  // The column stays without a chat too: opening one must not change the page's width under the pointer.
  if (!chat) return <NoChatPanel collapsed={collapsed} onToggle={onToggle} />;
  return <FanCommercePanel chat={chat} history={shown} collapsed={collapsed} onToggle={onToggle} />;
}

/** The workspace is there under other views too, where its dialogs would lie over them. */
function Dialogs() {
  const { state, sendPreview } = useDesk();
  const { onlineFansOpen, preview } = useStore(state);
  // The preview carries the chat it was picked for, and sending uses that one, not whichever chat
  // is in front by then. The desk clears the preview through the same field while it sends.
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
