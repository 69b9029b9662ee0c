/*
 * Draws the audit events of a log that its parent owns, followed by a loading line or a button for
 * older entries. It holds no state: the button calls the log's load with append, and the new
 * events come back through the same prop.
 */
import { Button } from '@mantine/core';
import type { AuditEvent } from '../../../shared/accounts.ts';
import { localDateTime } from '../../shell/format.ts';
import { useTexts } from '../../shell/texts/texts.tsx';
import { Notice } from '../../shell/ui/notice.tsx';
import styles from './activity-log.module.css';
import type { useActivityLog } from './use-activity-log.ts';

export function ActivityLog({ log }: { log: ReturnType<typeof useActivityLog> }) {
  const { say } = useTexts();
  const { events, loading, error, hasMore } = log;
  // The empty text needs all three conditions, so a first load still under way or a failed one is
  // not mistaken for an empty history.
  return (
    <div className={styles.log}>
      <Notice tone="bad">{error}</Notice>
      {!loading && !events.length && !error && (
        <p>{say('No activity has been recorded yet.', 'Ingen aktivitet har registrerats ännu.')}</p>
      )}
      <ol>
        {events.map((event) => (
          <Event key={event.id} event={event} />
        ))}
      </ol>
      {loading && <p role="status">{say('Loading secure activity…', 'Laddar säker aktivitet…')}</p>}
      {hasMore && !loading && (
        <Button variant="default" onClick={() => void log.load({ append: true })}>
          {say('Show older activity', 'Visa äldre aktivitet')}
        </Button>
      )}
    </div>
  );
}

/**
 * Metadata is printed as plain JSON, and only if it has at least one key, so {} adds nothing to
 * the entry.
 */
function Event({ event: { action, actor, createdAt, metadata } }: { event: AuditEvent }) {
  const { language } = useTexts();
  return (
    <li>
      <strong>{actionName(action)}</strong>
      <span>
        {actor} · {localDateTime(createdAt, language)}
      </span>
      {metadata && Object.keys(metadata).length > 0 && <code>{JSON.stringify(metadata)}</code>}
    </li>
  );
}

/**
 * For example 'team.member_removed' becomes 'team · member removed', and an empty action reads
 * 'activity'.
 */
const actionName = (action: string) => (action || 'activity').replaceAll('.', ' · ').replaceAll('_', ' ');
