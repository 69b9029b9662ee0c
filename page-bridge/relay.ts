/** What the shell can have done in this page. Each request carries an id, and is answered once, with that id. */
import {
  pageJobs,
  type PageJob,
  type PageJobAnswer,
  type SaleSearchFields,
} from '../shared/fansly/page-channels.ts';
import type { StoredVault } from '../shared/fansly/vault.ts';
import type { PageContext } from './context.ts';
import type { SendToHost } from './host-messages.ts';

/** A request's fields as they arrived. */
export type JobFields = Readonly<Record<string, unknown>>;

/** The work behind the channels. What fails throws; the failure's message becomes the reason. */
export interface BridgeJobs {
  checkSession(): Promise<unknown>;
  syncVaultLibraryNow(stored?: StoredVault): Promise<unknown>;
  loadFanslyFanEarnings(fields: JobFields): Promise<unknown>;
  searchSale(fields: SaleSearchFields): Promise<unknown>;
  nameFans(accountIds: string[]): Promise<unknown>;
  scanFanslyRevenueLab(options: {
    force: boolean;
    groupLimit: unknown;
    groupOffset: unknown;
  }): Promise<unknown>;
  scanFanslyOndiConversations(options: { force: boolean; groupLimit: unknown }): Promise<unknown>;
  sendOndiActionToFansly(fields: JobFields): Promise<unknown>;
  /** Focuses the composer at `composerRect`, then stages the rest. */
  stageComposer(fields: JobFields): Promise<unknown>;
  /** Tells what a staging would find, and touches nothing. */
  probeStage(fields: JobFields): Promise<unknown>;
}

interface RelayRow {
  run: (fields: JobFields) => Promise<unknown>;
  /** Answered in place of a result when the job fails. */
  failure: (reason: string) => object;
}

const relayTable = (jobs: BridgeJobs): Record<PageJob, RelayRow> => ({
  'session-check': {
    run: () => jobs.checkSession(),
    failure: (reason) => ({ ok: false, reason }),
  },
  'vault-sync': {
    run: ({ stored }) => jobs.syncVaultLibraryNow(stored as StoredVault | undefined),
    failure: (error) => ({ albums: [], items: [], syncedAt: null, error }),
  },
  'stage-composer': {
    run: (fields) => jobs.stageComposer(fields),
    failure: (reason) => ({ ok: false, reason: reason || 'stage_failed', steps: [] }),
  },
  'stage-probe': {
    run: (fields) => jobs.probeStage(fields),
    failure: (reason) => ({ ok: false, reason: reason || 'probe_failed' }),
  },
  'fan-earnings': {
    run: (fields) => jobs.loadFanslyFanEarnings(fields),
    failure: (reason) => ({ ok: false, reason }),
  },
  'sale-search': {
    run: (fields) => jobs.searchSale(fields as unknown as SaleSearchFields),
    failure: (reason) => ({ ok: false, reason }),
  },
  'fan-names': {
    run: ({ accountIds }) => jobs.nameFans(accountIds as string[]),
    failure: (reason) => ({ ok: false, reason }),
  },
  'revenue-lab-scan': {
    run: ({ force, groupLimit, groupOffset }) =>
      jobs.scanFanslyRevenueLab({ force: Boolean(force), groupLimit, groupOffset }),
    failure: (reason) => ({ ok: false, reason, groupsScanned: 0, purchases: [] }),
  },
  'ondi-sync': {
    run: ({ force, groupLimit }) => jobs.scanFanslyOndiConversations({ force: Boolean(force), groupLimit }),
    failure: (reason) => ({ ok: false, reason, groupsChecked: 0, conversations: [] }),
  },
  'ondi-send': {
    run: (fields) => jobs.sendOndiActionToFansly(fields),
    failure: (reason) => ({ ok: false, reason: reason || 'ondi_send_failed' }),
  },
});

interface RelayNeeds {
  shell: PageContext['shell'];
  sendToHost: SendToHost;
  jobs: BridgeJobs;
}

export function answerRelayJobs({ shell, sendToHost, jobs }: RelayNeeds): void {
  const table = relayTable(jobs);
  for (const job of Object.keys(table) as PageJob[]) {
    shell.on(pageJobs[job].request, (payload) => void serve(job, payload));
  }

  async function serve(job: PageJob, payload: unknown) {
    const { __requestId, ...fields } = (payload ?? {}) as Record<string, unknown>;
    const requestId = typeof __requestId === 'string' ? __requestId : '';
    let result: unknown;
    try {
      result = await table[job].run(fields);
    } catch (error) {
      result = table[job].failure(error instanceof Error ? error.message : String(error));
    }
    // The app window may have asked by itself, past the shell.
    if (job === 'stage-composer') sendToHost('stage-composer-result', { requestId, result });
    shell.send(pageJobs[job].answer, { requestId, result } satisfies PageJobAnswer);
  }
}
