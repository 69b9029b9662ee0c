import { createStore, type StoreApi } from 'zustand/vanilla';
import type { AgentRuntime, AgentWorkspace } from '../../../shared/agent.ts';
import { type Clock, every } from '../../../shared/clock.ts';
import type { DesktopBridge, PageOperationResult } from '../../../shared/desktop-bridge.ts';
import { act, messageOf, readObject, type RequestOptions, type Service } from '../../shell/data/service.ts';
import type { Texts } from '../../shell/texts/texts.tsx';
import type { Deliveries } from '../runner/deliveries.ts';
import { type SyncOndiOnce, syncGroupLimit } from '../runner/inbox-sync.ts';
import { type DeskState, emptyDesk, withWorkspace } from './state.ts';

const pollMs = 10_000;

export interface DeskDeps {
  service: Service;
  bridge: DesktopBridge;
  clock: Clock;
  texts: () => Texts;
  syncOndiOnce: SyncOndiOnce;
  deliveries: Deliveries;
}

export type DeskCore = ReturnType<typeof createDeskCore>;

/** A desk's state, how it is read and kept fresh, and what every action on it builds on. */
export function createDeskCore(deps: DeskDeps, creatorId: number) {
  const { service, bridge, clock } = deps;
  const state: StoreApi<DeskState> = createStore(() => emptyDesk);
  const get = state.getState;
  const set = state.setState;
  const say: Texts['say'] = (english, swedish) => deps.texts().say(english, swedish);

  /** An action of the operator: it shows as busy until it ends, and a failure says what the service said. */
  async function run(busy: string, fallback: string, work: () => Promise<void>): Promise<boolean> {
    set({ busy, error: '', ...(busy !== 'load' && { success: '' }) });
    try {
      await work();
      return true;
    } catch (error) {
      set({ error: messageOf(error, fallback) });
      return false;
    } finally {
      if (get().busy === busy) set({ busy: '' });
    }
  }
  const ask = <Answer>(path: string, method: RequestOptions['method'], body: object, fallback: string) =>
    act<Answer>(service, path, { method, body: { creatorId, ...body } }, fallback);

  // Reading

  async function fetchWorkspace(): Promise<void> {
    const path = `/api/agent?creatorId=${creatorId}`;
    const answer = await act<Partial<AgentWorkspace>>(service, path, {}, 'Agent data unavailable');
    set((before) => withWorkspace(before, answer));
  }

  async function loadRuntime(): Promise<void> {
    const response = await service.send(`/api/agent/runtime?creatorId=${creatorId}`);
    if (response.ok) set({ runtime: (await readObject(response)) as unknown as AgentRuntime });
  }

  const sync = (force: boolean) => deps.syncOndiOnce({ creatorId, force, groupLimit: syncGroupLimit });
  const needsLogin = ({ ok, reason }: PageOperationResult) => !ok && /login|session|auth/i.test(reason ?? '');
  const loginNeeded = () =>
    say(
      'Open the Fansly session again before Ondi can sync.',
      'Fansly-sessionen behöver öppnas igen innan Ondi kan synka.',
    );

  /** Shows what is stored, and has the inbox read: behind the scenes, or first when the user asks for it. */
  const load = (force = false) =>
    run('load', 'Agent data unavailable', async () => {
      const firstFailure = await fetchWorkspace().then(
        () => undefined,
        (error: Error) => error,
      );
      if (!bridge.syncOndi) {
        if (firstFailure) throw firstFailure;
        return;
      }
      if (!force && !firstFailure) {
        void syncBehindTheScenes();
        return;
      }
      const answer = await sync(force);
      if (needsLogin(answer)) throw new Error(loginNeeded());
      if (force && answer.ok) {
        const seconds = Math.max(0.1, (Number(answer.durationMs) || 0) / 1000).toFixed(1);
        set({ success: say(`Fansly synced in ${seconds}s.`, `Fansly synkades på ${seconds} s.`) });
      }
      await fetchWorkspace().catch((error: Error) => {
        if (firstFailure) throw error;
      });
    });

  async function syncBehindTheScenes(): Promise<void> {
    const answer = await sync(false).catch(() => null);
    if (answer?.ok) await fetchWorkspace().catch(() => undefined);
  }

  /** Right after a start or a reload the creator's page isn't there yet, which is no ended sign-in. */
  let refusals = 0;
  function hearInbox(answer: PageOperationResult): void {
    refusals = needsLogin(answer) ? refusals + 1 : 0;
    const { error } = get();
    if (refusals > 1 && !error) set({ error: loginNeeded() });
    if (refusals === 0 && error === loginNeeded()) set({ error: '' });
  }

  return {
    creatorId,
    state,
    get,
    set,
    say,
    run,
    ask,
    fetchWorkspace,
    loadRuntime,
    load,
    /** An answer of Fansly's inbox, whoever asked for it. */
    hearInbox,
    /** Reads everything and keeps it fresh until the function returned is called. */
    open: (): (() => void) => {
      const readRuntime = () => void loadRuntime().catch(() => undefined);
      const poll = every(clock, pollMs, () => {
        void fetchWorkspace().catch(() => undefined);
        readRuntime();
      });
      void load();
      readRuntime();
      return () => {
        poll.cancel();
        set({ success: '' });
      };
    },
  };
}
