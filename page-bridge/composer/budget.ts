import type { PageContext } from '../context.ts';

/**
 * Work with a limit to its time. At the limit the signal tells the work to stop at its next step; the fallback is
 * answered once it has stopped, never while it still runs.
 */
export async function withStageTimeout<Result>(
  clock: PageContext['clock'],
  limitMs: number,
  work: (signal: AbortSignal) => Promise<Result>,
  fallback: Result,
): Promise<Result> {
  const limit = new AbortController();
  const timer = clock.after(limitMs, () => limit.abort(new Error('stage_timeout')));
  try {
    return await work(limit.signal);
  } catch (error) {
    if (limit.signal.aborted && error === limit.signal.reason) return fallback;
    throw error;
  } finally {
    timer.cancel();
  }
}
