/** What the shell can have done in this page. Each request carries an id, and is answered once, with that id. */
import type { PageContext } from './context.ts';
import type { SendToHost } from './host-messages.ts';

/** A request's fields as they arrived. */
export type JobFields = Readonly<Record<string, unknown>>;

/** The work behind the channels. What fails throws; the failure's message becomes the reason. */
export interface BridgeJobs {
  syncVaultLibraryNow(): Promise<unknown>;
  loadFanslyFanEarnings(fields: JobFields): Promise<unknown>;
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
  channel: string;
  answer: string;
  job: (fields: JobFields) => Promise<unknown>;
  failure: (reason: string) => object;
}

const relayTable = (jobs: BridgeJobs): RelayRow[] => [
  {
    channel: 'dovra-vault-sync-request',
    answer: 'dovra-internal-vault-sync-result',
    job: () => jobs.syncVaultLibraryNow(),
    failure: (error) => ({ albums: [], items: [], syncedAt: null, error }),
  },
  {
    channel: 'dovra-stage-composer',
    answer: 'dovra-internal-stage-result',
    job: (fields) => jobs.stageComposer(fields),
    failure: (reason) => ({ ok: false, reason: reason || 'stage_failed', steps: [] }),
  },
  {
    channel: 'dovra-stage-probe-request',
    answer: 'dovra-internal-stage-probe-result',
    job: (fields) => jobs.probeStage(fields),
    failure: (reason) => ({ ok: false, reason: reason || 'probe_failed' }),
  },
  {
    channel: 'dovra-fan-earnings-request',
    answer: 'dovra-internal-fan-earnings-result',
    job: (fields) => jobs.loadFanslyFanEarnings(fields),
    failure: (reason) => ({ ok: false, reason }),
  },
  {
    channel: 'dovra-revenue-lab-scan-request',
    answer: 'dovra-internal-revenue-lab-scan-result',
    job: ({ force, groupLimit, groupOffset }) =>
      jobs.scanFanslyRevenueLab({ force: Boolean(force), groupLimit, groupOffset }),
    failure: (reason) => ({ ok: false, reason, groupsScanned: 0, purchases: [] }),
  },
  {
    channel: 'dovra-ondi-sync-request',
    answer: 'dovra-internal-ondi-sync-result',
    job: ({ force, groupLimit }) => jobs.scanFanslyOndiConversations({ force: Boolean(force), groupLimit }),
    failure: (reason) => ({ ok: false, reason, groupsChecked: 0, conversations: [] }),
  },
  {
    channel: 'dovra-ondi-send-request',
    answer: 'dovra-internal-ondi-send-result',
    job: (fields) => jobs.sendOndiActionToFansly(fields),
    failure: (reason) => ({ ok: false, reason: reason || 'ondi_send_failed' }),
  },
];

interface RelayNeeds {
  shell: PageContext['shell'];
  sendToHost: SendToHost;
  jobs: BridgeJobs;
}

export function answerRelayJobs({ shell, sendToHost, jobs }: RelayNeeds): void {
  for (const { channel, answer, job, failure } of relayTable(jobs)) {
    shell.on(channel, (payload) => void serve(payload));

    async function serve(payload: unknown) {
      const { __requestId, ...fields } = (payload ?? {}) as Record<string, unknown>;
      const requestId = typeof __requestId === 'string' ? __requestId : '';
      let result: unknown;
      try {
        result = await job(fields);
      } catch (error) {
        result = failure(error instanceof Error ? error.message : String(error));
      }
      // The app window may have asked by itself, past the shell.
      if (channel === 'dovra-stage-composer') sendToHost('stage-composer-result', { requestId, result });
      shell.send(answer, { requestId, result });
    }
  }
}
