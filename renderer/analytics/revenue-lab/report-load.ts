/*
 * Fetches one report for a React component and keeps the load's state inside that component. A
 * change of scope or period gives a new path, which restarts the effect; its cleanup aborts the
 * request before it. An answer reaches the state only while its own controller is still the one in
 * `latest`.
 */
import { useEffect, useRef, useState } from 'react';
import type { RevenueLabReport } from '../../../shared/revenue-lab.ts';
import { messageOf, readObject, textOr } from '../../shell/data/service.ts';
import { useAppWindow } from '../../shell/window-context.tsx';

export interface ReportLoad {
  loading: boolean;
  error: string;
  data: RevenueLabReport | null;
  reload: () => Promise<void>;
}

/** The report of a scope and period. It stays on screen while a newer one is made; an older one never covers it. */
export function useReport(scope: string, days: number): ReportLoad {
  const { service } = useAppWindow();
  const [state, setState] = useState<Omit<ReportLoad, 'reload'>>({ loading: true, error: '', data: null });
  const latest = useRef<AbortController>(undefined);
  // Held in state so that the function stays the same through all renders. Were it made anew each
  // time, the effect that depends on it would load again after every render.
  const [reload] = useState(() => async (path: string) => {
    latest.current?.abort();
    const request = (latest.current = new AbortController());
    setState((current) => ({ ...current, loading: true, error: '' }));
    try {
      const response = await service.send(path, { signal: request.signal });
      const body = await readObject(response);
      if (!response.ok) throw new Error(textOr(body.error, `Revenue Lab error (${response.status})`));
      // A newer load may have begun during either await, so ownership is checked only now.
      if (latest.current !== request) return;
      setState({ loading: false, error: '', data: body as unknown as RevenueLabReport });
    } catch (error) {
      if (latest.current !== request) return;
      setState({ loading: false, error: messageOf(error, 'Revenue Lab error'), data: null });
    }
  });
  const path = `/api/revenue-lab?creatorId=${encodeURIComponent(scope)}&days=${days}`;
  useEffect(() => {
    // In a turn of its own: the screen shows first.
    void Promise.resolve().then(() => reload(path));
    return () => latest.current?.abort();
  }, [path, reload]);
  return { ...state, reload: () => reload(path) };
}
