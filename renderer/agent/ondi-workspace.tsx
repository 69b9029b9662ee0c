/*
 * Puts together the agent's page: a choice of creator, the live status, and one of three tabs
 * beneath it. The outer component settles which creator is shown, and the inner one opens that
 * creator's desk and hands it to the views, which read its store and call its methods. The
 * runner's status and the current time are read once here and passed down, so the views agree on
 * them. The open tab is held outside the desk component and therefore survives a change of
 * creator.
 */
import { Button, NativeSelect } from '@mantine/core';
import { useEffect, useState } from 'react';
import { useStore } from 'zustand';
import { useTexts } from '../shell/texts/texts.tsx';
import { IconMessageChatbot, IconPlayerPause, IconPlayerPlay, IconRefresh } from '../shell/ui/icons.ts';
import { DesktopPage } from '../shell/ui/page.tsx';
import { PassingNotice } from '../shell/ui/passing-notice.tsx';
import { TabBar } from '../shell/ui/tab-bar.tsx';
import { WorkButton } from '../shell/ui/work-button.tsx';
import { useAppWindow, useCreators } from '../shell/window-context.tsx';
import { type Agent, useNow } from './agent.ts';
import type { Desk } from './desk/desk.ts';
import { isUsed, settingsOf } from './desk/state.ts';
import { EngineHistory } from './engine-history.tsx';
import { LiveStatus } from './live-status.tsx';
import { LiveTab } from './live-tab.tsx';
import styles from './ondi-workspace.module.css';
import { Playbook } from './playbook.tsx';

type Tab = 'live' | 'playbook' | 'learning';
/**
 * The keys give the order of the tab buttons.
 */
const tabs: Record<Tab, readonly [english: string, swedish: string]> = {
  live: ['Live', 'Live'],
  playbook: ['Playbook', 'Spelregler'],
  learning: ['Learning & log', 'Inlärning & logg'],
};

/** The sales agent of one creator at a time: what it does, what it wants to say, and by which rules. */
export default function OndiWorkspace({ agent }: { agent: Agent }) {
  const { say } = useTexts();
  const { navigation } = useAppWindow();
  const { working } = useCreators();
  // Reads the active creator once, when the page mounts; later changes in the navigation do not
  // move the choice. It is kept as text because the select hands back text, hence the String(id)
  // in the comparison.
  const [chosen, setChosen] = useState(() => navigation.state.getState().activeCreatorId);
  const [tab, setTab] = useState<Tab>('live');
  // A choice that is not among the working creators falls back to the first of them, while the
  // choice itself stays and applies again if that creator returns. With no creators at all this is
  // undefined and the page ends in the short text.
  const creator = working.find(({ id }) => String(id) === chosen) ?? working[0];
  if (!creator) {
    return (
      <DesktopPage title="Ondi AI">
        <p className={styles.soft}>
          {say('Ondi starts with your first creator.', 'Ondi börjar med din första modell.')}
        </p>
      </DesktopPage>
    );
  }
  // The key makes React build a new CreatorDesk for each creator. Without it the desk held in its
  // state would remain that of the creator shown before.
  return (
    <CreatorDesk key={creator.id} agent={agent} creatorId={creator.id} tab={tab} setTab={setTab}>
      <NativeSelect
        aria-label={say('Creator', 'Modell')}
        value={creator.id}
        onChange={(event) => setChosen(event.target.value)}
        data={working.map(({ id, display_name, handle }) => ({
          value: String(id),
          label: display_name || handle || String(id),
        }))}
      />
    </CreatorDesk>
  );
}

interface CreatorDeskProps {
  agent: Agent;
  creatorId: number;
  tab: Tab;
  setTab: (tab: Tab) => void;
  children: React.ReactNode;
}

function CreatorDesk({ agent, creatorId, tab, setTab, children }: CreatorDeskProps) {
  const { say, language } = useTexts();
  // Asked for once per mount, which is enough because the creator cannot change within one mount
  // thanks to the key set by the parent.
  const [desk] = useState(() => agent.deskOf(creatorId));
  // Whatever open returns serves as the cleanup, run on unmount and before each new run. The
  // language is listed although the effect does not read it, so that switching it closes and
  // reopens the desk.
  useEffect(() => desk.open(), [desk, language]);
  const state = useStore(desk.state);
  const now = useNow(agent);
  // Selects this creator's entry alone, so news about other creators does not redraw the page
  // through this line. It is undefined while there is no entry.
  const status = useStore(agent.statuses.state, (statuses) => statuses[creatorId]);
  // Picks the introduction only: auto gets its own text, and the other modes get the one that
  // promises approval.
  const { mode } = settingsOf(state);
  // The desk names its current task in busy, and each button looks for its own: load here, pause
  // and runtime-retry elsewhere.
  const isLoading = state.busy === 'load';
  // Where the agent isn't used everything fails for that reason, which the status tells.
  const error = isUsed(state) ? state.error : '';
  // With the error blanked, the notice below can still show a success. Otherwise an error goes
  // before a success and sets the bad tone.
  return (
    <DesktopPage className={styles.page}>
      <header className={styles.head}>
        <div>
          <small>
            <IconMessageChatbot size={15} stroke={1.6} aria-hidden="true" /> DOVRA ONDI
          </small>
          <h1>
            {say(
              "Your voice. Every conversation. Even while you're away.",
              'Din röst. Varje konversation. Även när du är borta.',
            )}
          </h1>
          <p>
            {mode === 'auto'
              ? say(
                  'Ondi follows the conversation, replies naturally and sells carefully within your rules. Uncertain moments stop for review.',
                  'Ondi följer chatten, svarar naturligt och säljer varsamt inom dina regler. Osäkra lägen stoppas för granskning.',
                )
              : say(
                  'Ondi learns your style and prepares each next decision automatically. You approve before anything is sent.',
                  'Ondi lär sig din stil och förbereder nästa beslut automatiskt. Du godkänner innan något skickas.',
                )}
          </p>
        </div>
        <div className={styles.actions}>
          {children}
          <WorkButton
            variant="default"
            busy={isLoading}
            leftSection={<IconRefresh size={15} className={isLoading ? styles.spinning : undefined} />}
            onClick={() => void desk.load(true)}
          >
            {isLoading ? say('Syncing…', 'Synkar…') : say('Sync Fansly', 'Synka Fansly')}
          </WorkButton>
        </div>
      </header>

      <div className={styles.views}>
        <TabBar role="tablist" label={say('Ondi views', 'Ondi-vyer')}>
          {(Object.keys(tabs) as Tab[]).map((id) => (
            <button key={id} type="button" role="tab" aria-selected={id === tab} onClick={() => setTab(id)}>
              {say(...tabs[id])}
            </button>
          ))}
        </TabBar>
        <PauseButton desk={desk} />
      </div>

      <LiveStatus desk={desk} status={status} now={now} openDiagnostics={() => setTab('learning')} />
      {tab === 'live' && <LiveTab desk={desk} now={now} />}
      {tab === 'playbook' && <Playbook desk={desk} />}
      {tab === 'learning' && <EngineHistory state={state} status={status} now={now} />}

      <PassingNotice text={error || state.success} tone={error ? 'bad' : 'good'} />
    </DesktopPage>
  );
}

/**
 * Sends the opposite of the paused value now in the store. The button is disabled while busy is
 * pause, so a second click cannot act on a value that is about to change.
 */
function PauseButton({ desk }: { desk: Desk }) {
  const { say } = useTexts();
  const state = useStore(desk.state);
  const { paused } = settingsOf(state);
  return (
    <Button
      variant="default"
      className={styles.pause}
      data-paused={paused}
      disabled={state.busy === 'pause'}
      leftSection={paused ? <IconPlayerPlay size={15} /> : <IconPlayerPause size={15} />}
      onClick={() => void desk.setPaused(!paused)}
    >
      {paused ? say('Resume Ondi', 'Starta Ondi') : say('Pause Ondi', 'Pausa Ondi')}
    </Button>
  );
}
