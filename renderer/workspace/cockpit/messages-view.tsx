/*
 * Puts the fan list, the conversation and a live context side by side, all bound to the one open
 * fan in the cockpit's state. Choosing a row in the list asks the cockpit to open that fan, and
 * the other two panels follow from the state. The back button sets fan to null, which returns both
 * to their hints. The scripts store is handed in by the parent and passed on to the context panel,
 * where a click on a script gives it to the cockpit.
 */
import { useStore } from 'zustand';
import { formatCents } from '../../shell/format.ts';
import type { ScriptList } from '../scripts/script-list.ts';
import styles from './browser-cockpit.module.css';
import { FanList } from './fan-list.tsx';
import { FanHead, FanTags, Messages, NoteField, ReplyField } from './fan-parts.tsx';
import { useCockpit } from './use-cockpit.ts';

/**
 * Conversation and context each test fan on their own, so the page is complete with or without
 * one. In the list, a fan without a last message is described by the handle, or by platform_fan_id
 * when the handle is null or empty.
 */
export function MessagesView({ scripts }: { scripts: ScriptList }) {
  // Zustand merges what setState gets into the state, so the back button clears fan and leaves the
  // search and the drafts as they were.
  const { cockpit, fan } = useCockpit();
  return (
    <div className={styles.chat}>
      <section className={styles.panel}>
        <header>
          <h2>Messages</h2>
        </header>
        <div className={styles.tabs}>
          {['All', 'Unread', 'VIP', 'Whales'].map((tab, index) => (
            <button key={tab} type="button" aria-pressed={index === 0}>
              {tab}
            </button>
          ))}
        </div>
        <FanList
          describe={({ handle, platform_fan_id }) => handle || platform_fan_id}
          empty="Open a Fansly chat with the extension running, then click Sync in the Fansly sidebar."
        />
      </section>
      <section className={styles.panel}>
        {fan ? (
          <>
            <button
              type="button"
              className={styles.back}
              aria-label="Back to the conversations"
              onClick={() => cockpit.state.setState({ fan: null })}
            >
              ←
            </button>
            <FanHead fan={fan} />
            <Messages
              fan={fan}
              empty="No messages captured yet. Open this fan chat in Fansly and click Sync."
            />
            <ReplyField placeholder="Write a reply for the open Fansly chat" />
          </>
        ) : (
          <p className={styles.empty}>Choose a conversation to open the CRM chat window.</p>
        )}
      </section>
      <section className={styles.panel}>
        <header>
          <h2>Fan insights</h2>
          <small>Live context</small>
        </header>
        {fan ? (
          <LiveContext scripts={scripts} />
        ) : (
          <p className={styles.empty}>Select a fan to see notes, spend and scripts.</p>
        )}
      </section>
    </div>
  );
}

/**
 * Shows the first 6 spend events and the first 5 scripts in the order they arrive: of 9 events the
 * last 3 are left out. Nothing is sorted here, so which events count as recent depends on the
 * order in the record.
 */
function LiveContext({ scripts }: { scripts: ScriptList }) {
  const { cockpit, fan } = useCockpit();
  // Subscribed to here and not in the parent, so a change to the scripts redraws this panel alone.
  const rows = useStore(scripts.state, ({ value }) => value);
  // The parent mounts this only with a fan, but the state's type still allows null. The test has
  // to come after the hooks, because React needs them called in the same order at each render.
  if (!fan) return null;
  return (
    <>
      <p className={styles.metric}>
        Total spend <b>{formatCents(fan.total_spend_cents)}</b>
      </p>
      <FanTags fan={fan} />
      <NoteField />
      <h3>Recent spend</h3>
      {fan.events.length > 0 ? (
        <ul className={styles.records}>
          {fan.events.slice(0, 6).map(({ id, type, amount_cents, currency, raw_text }) => (
            <li key={id}>
              <span>{type}</span>
              <b>{formatCents(amount_cents, currency || 'USD')}</b>
              <small>{raw_text}</small>
            </li>
          ))}
        </ul>
      ) : (
        <p className={styles.empty}>No spend events tracked yet.</p>
      )}
      <h3>Scripts</h3>
      {rows.slice(0, 5).map((script) => (
        <button
          key={script.id}
          type="button"
          className={styles.script}
          onClick={() => void cockpit.copyScriptForFan(script)}
        >
          <small>{script.category}</small>
          <b>{script.title}</b>
        </button>
      ))}
    </>
  );
}
