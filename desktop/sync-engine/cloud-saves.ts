/**
 * Asks the service to save agencies' workspaces to the cloud: at once, or together within five minutes. An agency that
 * nothing has changed for isn't saved.
 */
import type { Clock, Timer } from '../../shared/clock.ts';
import type { ServiceClient } from '../service/client.ts';

const SUPABASE_FLUSH_DEBOUNCE_MS = 5 * 60_000;

export interface CloudSaves {
  queueSupabaseSync(agencyId: number, options?: { immediate?: boolean }): void;
  /** Saves now what would have been saved within five minutes. */
  saveChangesNow(agencyId: number): void;
  stop(): void;
}

interface CloudSaveOptions {
  service: Pick<ServiceClient, 'post'>;
  clock: Clock;
  log: (message: string) => void;
}

export function createCloudSaves({ service, clock, log }: CloudSaveOptions): CloudSaves {
  const waiting = new Set<number>();
  let timer: Timer | null = null;
  let isFlushing = false;

  async function flushSupabaseQueue() {
    timer?.cancel();
    timer = null;
    if (isFlushing) return;
    isFlushing = true;
    for (const agencyId of waiting) {
      // What changes from now on needs another save.
      waiting.delete(agencyId);
      try {
        await service.post('/api/cloud/sync', { agencyId, immediate: true });
      } catch (error) {
        log(`Supabase flush failed for agency ${agencyId}: ${(error as Error).message}`);
      }
    }
    isFlushing = false;
  }

  return {
    queueSupabaseSync(agencyId, { immediate = false } = {}) {
      waiting.add(agencyId);
      if (immediate) void flushSupabaseQueue();
      else timer ??= clock.after(SUPABASE_FLUSH_DEBOUNCE_MS, () => void flushSupabaseQueue());
    },
    saveChangesNow(agencyId) {
      if (waiting.has(agencyId)) void flushSupabaseQueue();
    },
    stop() {
      timer?.cancel();
      waiting.clear();
    },
  };
}
