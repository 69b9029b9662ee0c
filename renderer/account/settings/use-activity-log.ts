/*
 * Reads the audit log from the service, up to 50 entries per request, and keeps the rows, the
 * cursor and the request's state in one object. Showing the section triggers the first read; later
 * ones go through the returned load, which replaces the rows unless append is set.
 */
import { useEffect, useEffectEvent, useState } from 'react';
import type { AuditEvent, AuditPage } from '../../../shared/accounts.ts';
import { act, messageOf } from '../../shell/data/service.ts';
import { useAppWindow } from '../../shell/window-context.tsx';

interface LogState {
  events: AuditEvent[];
  nextCursor: string | null;
  hasMore: boolean;
  loading: boolean;
  error: string;
}

const empty: LogState = { events: [], nextCursor: null, hasMore: false, loading: false, error: '' };
const fallback = 'Activity log unavailable';

/** The workspace's activity, newest first, a page at a time. */
export function useActivityLog() {
  const { service } = useAppWindow();
  const [log, setLog] = useState(empty);

  async function load({ append = false } = {}) {
    setLog((shown) => ({ ...shown, loading: true, error: '' }));
    // The cursor is escaped because it goes into the query string as the service gave it.
    const cursor = append && log.nextCursor ? `&cursor=${encodeURIComponent(log.nextCursor)}` : '';
    try {
      const page = await act<Partial<AuditPage>>(service, `/api/audit-log?limit=50${cursor}`, {}, fallback);
      setLog((shown) => ({
        events: [...(append ? shown.events : []), ...(page.events ?? [])],
        nextCursor: page.nextCursor ?? null,
        hasMore: Boolean(page.hasMore),
        loading: false,
        error: '',
      }));
    } catch (error) {
      // Rows and cursor stay after a failure, so the same page can be asked for again.
      setLog((shown) => ({ ...shown, loading: false, error: messageOf(error, fallback) }));
    }
  }

  // The section is shown: an empty log is read once, and what failed waits for the user.
  const open = useEffectEvent(() => {
    if (!log.events.length && !log.loading && !log.error) void load();
  });
  // With no dependencies it runs on mount, not whenever the log changes.
  useEffect(() => open(), []);

  return { ...log, load };
}
