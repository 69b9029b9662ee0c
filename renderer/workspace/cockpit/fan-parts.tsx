/*
 * Supplies the pieces from which the fan views are put together. The display pieces draw the
 * record passed to them, while the two input fields take no fan: they edit the note and reply
 * drafts in the cockpit's state, and the cockpit's methods are called to act on them. Two note
 * fields mounted at once would therefore show the same text.
 */
import { formatCents, localDateTime } from '../../shell/format.ts';
import { useTexts } from '../../shell/texts/texts.tsx';
import { Initial } from '../../shell/ui/initial.tsx';
import styles from './browser-cockpit.module.css';
import { fanName, type FanRecord } from './records.ts';
import { useCockpit } from './use-cockpit.ts';

interface FanProps {
  fan: FanRecord;
}

/**
 * Empty parts are dropped before joining, so a fan without a creator_name shows the
 * platform_fan_id alone, with no stray " · " in front.
 */
export const FanHead = ({ fan }: FanProps) => (
  <header className={styles.fan}>
    <Initial text={fanName(fan)} size={38} />
    <span>
      <b>{fanName(fan)}</b>
      <small>{[fan.creator_name, fan.platform_fan_id].filter(Boolean).join(' · ')}</small>
    </span>
    <b>{formatCents(fan.total_spend_cents)}</b>
  </header>
);

/**
 * A tag's colour is data from the record, so it is set inline on the border and not through a
 * class.
 */
export const FanTags = ({ fan: { tags } }: FanProps) =>
  tags.length > 0 ? (
    <ul className={styles.tags}>
      {tags.map(({ id, name, color }) => (
        <li key={id} style={{ borderColor: color }}>
          {name}
        </li>
      ))}
    </ul>
  ) : (
    <p className={styles.empty}>No tags yet</p>
  );

export function NoteField() {
  const { cockpit, note, error } = useCockpit();
  return (
    <form
      className={styles.write}
      onSubmit={(event) => {
        // Without this the browser would submit the form itself and load the page anew, losing the
        // state held in memory.
        event.preventDefault();
        // Gets no text as an argument, so the draft must already be in the cockpit's state;
        // onChange puts it there at each edit.
        void cockpit.saveFanNote();
      }}
    >
      <textarea
        rows={2}
        placeholder="Add private note"
        aria-label="Add private note"
        value={note}
        onChange={({ currentTarget }) => cockpit.state.setState({ note: currentTarget.value })}
      />
      {error && <p role="alert">{error}</p>}
      <button type="submit">Save note</button>
    </form>
  );
}

/**
 * Keeps the order of the record. The direction is also put on the element as data-direction, so a
 * style sheet can tell inbound from outbound.
 */
export function Messages({ fan: { messages }, empty }: FanProps & { empty: string }) {
  const { language } = useTexts();
  if (messages.length === 0) return <p className={styles.empty}>{empty}</p>;
  return (
    <ol className={styles.messages}>
      {messages.map(({ id, body, direction, created_at }) => (
        <li key={id} data-direction={direction}>
          <p>{body}</p>
          <small>
            {direction} · {localDateTime(created_at, language)}
          </small>
        </li>
      ))}
    </ol>
  );
}

/**
 * There is no form here, so both actions hang on plain buttons and Enter just adds a line. The
 * placeholder doubles as the field's accessible name, and draftStatus sits in a status region that
 * screen readers announce when it changes.
 */
export function ReplyField({ placeholder }: { placeholder: string }) {
  const { cockpit, reply, draftStatus } = useCockpit();
  return (
    <div className={styles.write}>
      <textarea
        rows={3}
        placeholder={placeholder}
        aria-label={placeholder}
        value={reply}
        onChange={({ currentTarget }) => cockpit.state.setState({ reply: currentTarget.value })}
      />
      <div>
        <button type="button" onClick={() => void cockpit.copyReplyDraft()}>
          Copy
        </button>
        <button type="button" onClick={() => void cockpit.sendFanDraftToFansly()}>
          Send to Fansly
        </button>
      </div>
      <p role="status">{draftStatus}</p>
    </div>
  );
}
