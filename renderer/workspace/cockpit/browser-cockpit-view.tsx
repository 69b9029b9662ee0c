/*
 * Lays out the browser cockpit: a sidebar and a top bar around either the dashboard or the
 * messages, with the link dialog over them when asked for. The parts hold no state of their own
 * here. They write to the cockpit's store or to the window's navigation, and the subscriptions to
 * these redraw what depends on them. CockpitProvider has to enclose them all, since the sidebar
 * and top bar take the cockpit from it rather than from props.
 */
import { useStore } from 'zustand';
import type { ScriptList } from '../scripts/script-list.ts';
import { BrandLogo } from '../../shell/ui/brand.tsx';
import { useAppWindow, useCreators } from '../../shell/window-context.tsx';
import styles from './browser-cockpit.module.css';
import type { Cockpit, CockpitState } from './cockpit.ts';
import { DashboardView } from './dashboard-view.tsx';
import { LinkDialog } from './link-dialog.tsx';
import { MessagesView } from './messages-view.tsx';
import { CockpitProvider, useCockpit } from './use-cockpit.ts';

interface CockpitProps {
  cockpit: Cockpit;
  scripts: ScriptList;
}

/** What the window shows in a plain browser: the service's records, without any embedded page. */
export default function BrowserCockpitView({ cockpit, scripts }: CockpitProps) {
  const { view, linkOpen } = useStore(cockpit.state);
  return (
    <CockpitProvider value={cockpit}>
      <div className={styles.cockpit}>
        <Sidebar />
        <main className={styles.main}>
          <TopBar />
          {view === 'dashboard' ? <DashboardView scripts={scripts} /> : <MessagesView scripts={scripts} />}
        </main>
        {linkOpen && <LinkDialog />}
      </div>
    </CockpitProvider>
  );
}

/**
 * Several labels lead to the same view, and isOwn marks the one that stands for it. While
 * 'dashboard' is shown, Dashboard is marked as the current page, but Models, Scripts and Local
 * data are not.
 */
const entries: [label: string, view: CockpitState['view'], isOwn?: boolean][] = [
  ['Dashboard', 'dashboard', true],
  ['Models', 'dashboard'],
  ['Messages', 'messages', true],
  ['Scripts', 'dashboard'],
  ['Local data', 'dashboard'],
];

/**
 * A click changes only the view; the open fan and any half-written note or reply stay in the
 * store.
 */
function Sidebar() {
  const { cockpit, view: current } = useCockpit();
  return (
    <nav className={styles.sidebar} aria-label="Main navigation">
      <header>
        <BrandLogo compact />
        <div>
          <b>Dovra</b>
          <small>Local workspace</small>
        </div>
      </header>
      {entries.map(([label, view, isOwn]) => (
        <button
          key={label}
          type="button"
          aria-current={isOwn && view === current ? 'page' : undefined}
          onClick={() => cockpit.state.setState({ view })}
        >
          {label}
        </button>
      ))}
      <aside>
        <b>Chrome Extension</b>
        <p>
          The extension auto-detects the Fansly model per browser tab and sends that creator ID with every
          fan/event.
        </p>
      </aside>
    </nav>
  );
}

/**
 * The choice belongs to the window's navigation, not to the cockpit. The cockpit subscribes to it
 * as well, and so clears the open fan and loads the new creator's records.
 */
function TopBar() {
  const { cockpit } = useCockpit();
  const { navigation, workspace } = useAppWindow();
  const active = useStore(navigation.state, ({ activeCreatorId }) => activeCreatorId);
  const creators = useStore(workspace.creators.state, ({ value }) => value);
  const { listed } = useCreators();
  // The active id is text, as a select's value is, so ids are compared as text. 'all' matches no
  // creator, which leaves the line above the picker at 'All models'.
  const selected = creators.find(({ id }) => String(id) === active);
  return (
    <header className={styles.top}>
      <div>
        <h1>Operations cockpit</h1>
        <p>Tracking view: {selected?.display_name || 'All models'}</p>
      </div>
      <label>
        View{' '}
        <select
          value={active}
          onChange={({ currentTarget }) => navigation.selectCreator(currentTarget.value)}
        >
          <option value="all">All models</option>
          {listed.map(({ id, display_name, handle }) => (
            <option key={id} value={id}>
              {display_name || handle}
            </option>
          ))}
        </select>
      </label>
      <button type="button" onClick={() => cockpit.state.setState({ linkOpen: true })}>
        Link Fansly
      </button>
    </header>
  );
}
