/*
 * Shows the search box and the clickable rows that choose which fan the cockpit works on. The
 * typed text goes into the cockpit's state rather than into local state, and the rows come from
 * two separate stores, fans and inbox. A click hands the row to openFanDetail, and the row whose
 * id equals that of the open fan is marked as current.
 */
import { useStore } from 'zustand';
import { formatCents } from '../../shell/format.ts';
import { Initial } from '../../shell/ui/initial.tsx';
import styles from './browser-cockpit.module.css';
import { fanName, type FanListRow } from './records.ts';
import { useCockpit } from './use-cockpit.ts';

interface FanListProps {
  /** Under the name of a fan without a message. */
  describe: (fan: FanListRow) => string;
  /**
   * Shown while the fans store holds no rows.
   */
  empty: string;
}

/** The search and the fans of the inbox; those that are searched for, or all, while it is empty. */
export function FanList({ describe, empty }: FanListProps) {
  // The open fan is renamed because the rows below use the name fan for themselves.
  const { cockpit, fan: open, search } = useCockpit();
  const fans = useStore(cockpit.fans.state, ({ value }) => value);
  const inbox = useStore(cockpit.inbox.state, ({ value }) => value);
  // Blanks alone do not count as a search: with an inbox of 4 rows, two spaces keep those 4, while
  // "an" switches to the fans store. An empty inbox falls back to the fans as well. Nothing is
  // filtered here, so matching the search is up to whatever fills that store.
  const rows = inbox.length > 0 && !search.trim() ? inbox : fans;
  return (
    <>
      <input
        type="search"
        placeholder="Search fans"
        aria-label="Search fans"
        value={search}
        onChange={({ currentTarget }) => cockpit.state.setState({ search: currentTarget.value })}
      />
      <ul className={styles.rows}>
        {rows.map((fan) => (
          <li key={fan.id}>
            <button
              type="button"
              className={styles.row}
              aria-current={fan.id === open?.id}
              onClick={() => void cockpit.openFanDetail(fan)}
            >
              <Initial text={fanName(fan)} />
              <span>
                <b>{fanName(fan)}</b>
                <small>{fan.last_message_body || describe(fan)}</small>
              </span>
              <small>
                {fan.message_count ? `${fan.message_count} msg` : formatCents(fan.total_spend_cents)}
              </small>
            </button>
          </li>
        ))}
      </ul>
      {fans.length === 0 && <p className={styles.empty}>{empty}</p>}
    </>
  );
}
