/*
 * Checks how requests from the shell become jobs and how their results travel back. A fake shell
 * keeps the listeners by channel, so a request is made by calling one directly, and everything
 * sent is recorded. The cases cover a job that succeeds, jobs that fail, and one whose result goes
 * out twice.
 */
import { expect, it } from 'vitest';
import type { PageHost } from '../shared/page-host.ts';
import { answerRelayJobs, type BridgeJobs } from './relay.ts';

function relay(jobs: Partial<BridgeJobs>) {
  const listeners = new Map<string, (payload: unknown) => void>();
  // Both ways out write to this one list, so the order of the messages can be checked across them.
  const sent: unknown[][] = [];
  const shell = {
    on: (channel: string, listener: (payload: unknown) => void) => listeners.set(channel, listener),
    send: (...message: unknown[]) => void sent.push(message),
  } as unknown as PageHost;
  answerRelayJobs({ shell, sendToHost: (...message) => void sent.push(message), jobs: jobs as BridgeJobs });
  return {
    sent,
    ask: async (channel: string, payload: unknown) => {
      listeners.get(channel)!(payload);
      // The listener returns nothing to wait for. A timer runs after the pending promises, so the
      // answer has been sent by then.
      await new Promise((resolve) => setTimeout(resolve));
    },
  };
}

it("answers each request once, with its id and the job's result or the reason of its failure", async () => {
  const { sent, ask } = relay({
    loadFanslyFanEarnings: async (fields) => fields,
    syncVaultLibraryNow: async () => {
      throw new Error('fansly_rate_limited_retry_after_9s');
    },
    // An error without a message falls back to the job's own reason, and a request without a
    // payload is answered with an empty id.
    sendOndiActionToFansly: async () => {
      throw new Error('');
    },
  });
  await ask('dovra-fan-earnings-request', { __requestId: 'a', platformFanId: '1' });
  await ask('dovra-vault-sync-request', { __requestId: 'b' });
  await ask('dovra-ondi-send-request', undefined);
  expect(sent).toEqual([
    ['dovra-internal-fan-earnings-result', { requestId: 'a', result: { platformFanId: '1' } }],
    [
      'dovra-internal-vault-sync-result',
      {
        requestId: 'b',
        result: { albums: [], items: [], syncedAt: null, error: 'fansly_rate_limited_retry_after_9s' },
      },
    ],
    ['dovra-internal-ondi-send-result', { requestId: '', result: { ok: false, reason: 'ondi_send_failed' } }],
  ]);
});

it('tells the end of a staging to the window and to the shell, whoever asked', async () => {
  const { sent, ask } = relay({ stageComposer: async () => ({ ok: true }) });
  await ask('dovra-stage-composer', { __requestId: 'a' });
  expect(sent).toEqual([
    ['stage-composer-result', { requestId: 'a', result: { ok: true } }],
    ['dovra-internal-stage-result', { requestId: 'a', result: { ok: true } }],
  ]);
});
