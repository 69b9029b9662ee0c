import { createStore, type StoreApi } from 'zustand/vanilla';
import { every, type Timer } from '../../../shared/clock.ts';
import type { FanEarningsContext } from '../../../shared/fansly/fan-earnings.ts';
import { createRecent } from '../../../shared/recent.ts';
import type { AppWindow } from '../../shell/app-window.ts';
import { messageOf } from '../../shell/data/service.ts';
import { type Front } from '../pages/front.ts';
import { partitionOf } from '../pages/partition.ts';
import { handleKey } from '../pages/page-state.ts';
import type { OpenChat } from '../scripts/chat-scripts.ts';

const VERIFY_MS = 10_000;
const REFRESH_MS = 60_000;
/** Each holds the pictures of all that its fan has bought, some megabytes. */
const REMEMBERED = 10;

/** What a fan has paid the creator. `fan` names the creator for whom it was read. */
export type FanCommerce = Omit<FanEarningsContext, 'fan'> & {
  fan: Omit<FanEarningsContext['fan'], 'creatorId'> & { creatorId: number };
};

/** What was loaded of the fan in front. It counts for the chat with its key alone. */
export interface FanContextState {
  key: string;
  status: 'idle' | 'verifying' | 'loading' | 'ready' | 'error';
  data: FanCommerce | null;
  error: string;
}

/** What counts here of a fan's record. */
interface FanUpdate {
  creator_id?: number;
  platform_fan_id?: string;
  handle?: string | null;
  total_spend_cents?: number;
}

const idle: FanContextState = { key: '', status: 'idle', data: null, error: '' };

/** Follows the open chat with what its fan has bought, read live from Fansly. */
export interface FanHistory {
  state: StoreApi<FanContextState>;
  /** The service has news of a fan. */
  hearFan(fan: unknown): void;
  start(): () => void;
}

export function createFanHistory(app: AppWindow, front: StoreApi<Front>): FanHistory {
  const { environment, preferences, texts } = app;
  const { bridge, clock } = environment;
  const state = createStore<FanContextState>(() => idle);
  const cache = createRecent<string, FanCommerce>(REMEMBERED);
  const running = new Map<string, Promise<FanCommerce>>();
  let current = '';
  /** What the fan in front had spent when the service last told of them. */
  let heardSpend: unknown;
  let stop = () => {};

  const openChat = () =>
    preferences.state.getState().features.fanEarningsPanel ? front.getState().chat : null;

  /** Starts for one fan. That their name comes in another spelling later changes nothing. */
  function liveFanContextEffect(chat: OpenChat): () => void {
    const { key } = chat;
    const cached = cache.get(key);
    const timers: Timer[] = [];
    let newest = 0;

    async function load() {
      const load = ++newest;
      try {
        // The page would answer with a reading that it already runs, perhaps from before the latest purchase.
        while (running.has(key)) await running.get(key)?.catch(() => undefined);
        if (load !== newest) return;
        const reading = readFanCommerce(chat).finally(() => running.delete(key));
        running.set(key, reading);
        const data = await reading;
        cache.set(key, data);
        // It shows also when a newer reading waits: Fansly is asked slowly, and one purchase causes several.
        if (key === current) state.setState({ key, status: 'ready', data, error: '' });
      } catch (error) {
        if (load !== newest) return;
        const message = messageOf(error, 'Fansly earnings could not be loaded');
        state.setState(({ data }) => ({ status: data ? 'ready' : 'error', error: message }));
      }
    }

    if (chat.fan.accountId) {
      state.setState({ key, status: cached ? 'ready' : 'loading', data: cached ?? null, error: '' });
      void load();
      timers.push(every(clock, REFRESH_MS, () => void load()));
    } else {
      state.setState({ key, status: 'verifying', data: null, error: '' });
      const giveUp = () =>
        state.setState({
          status: 'error',
          error: texts().say(
            'Dovra could not verify this Fansly customer. Reopen the conversation to try again.',
            'Dovra kunde inte verifiera kundens Fansly-konto. Öppna konversationen igen för att försöka på nytt.',
          ),
        });
      timers.push(clock.after(VERIFY_MS, giveUp));
    }
    return () => {
      newest = Infinity;
      timers.forEach((timer) => timer.cancel());
    };
  }

  async function readFanCommerce(asked: OpenChat): Promise<FanCommerce> {
    const { creatorId } = asked;
    const { accountId, handle, name, avatarUrl } = asked.fan;
    const answer = await bridge.getFanEarnings?.({
      creatorId,
      partition: partitionOf(app, creatorId),
      platformFanId: accountId,
      handle: handle || handleKey(handle),
      displayName: name || handle,
      avatarUrl,
      force: true,
    });
    if (!answer?.ok) throw new Error(answer?.reason || 'Fansly earnings could not be loaded');
    const context = answer as unknown as FanEarningsContext;
    if (String(context.fan?.platformFanId) !== accountId) {
      throw new Error('Fansly customer identity verification failed');
    }
    const { fan, mediaPurchases } = context;
    return {
      ...context,
      mediaPurchases: Array.isArray(mediaPurchases) ? mediaPurchases : [],
      fan: {
        ...fan,
        creatorId,
        handle: fan.handle || handle,
        displayName: fan.displayName || name || handle,
        avatarUrl: fan.avatarUrl || avatarUrl,
      },
    };
  }

  function begin() {
    stop();
    const chat = openChat();
    current = chat?.key ?? '';
    if (chat && current) stop = liveFanContextEffect(chat);
    else {
      stop = () => {};
      state.setState(idle);
    }
  }
  const follow = () => {
    if ((openChat()?.key ?? '') === current) return;
    heardSpend = undefined;
    begin();
  };

  return {
    state,
    hearFan(fan) {
      const chat = openChat();
      if (!chat || !current) return;
      const update = (fan ?? {}) as FanUpdate;
      const spend = update.total_spend_cents;
      // Each reading books what it finds, and the service tells of that too.
      const isEcho = spend !== undefined && spend === heardSpend;
      if (!concerns(update, chat) || isEcho) return;
      heardSpend = spend;
      begin();
    },
    start() {
      begin();
      const stops = [
        front.subscribe(follow),
        preferences.state.subscribe(follow),
        bridge.onPurchaseAlert?.(() => current && begin()),
      ];
      return () => {
        stops.forEach((end) => end?.());
        stop();
        current = '';
      };
    },
  };
}

/** Whether news are of the fan in front, or name nobody. A fan without a known account goes by the name. */
function concerns({ creator_id, platform_fan_id, handle }: FanUpdate, { creatorId, fan }: OpenChat): boolean {
  if (!platform_fan_id) return true;
  if (creator_id !== creatorId) return false;
  if (fan.accountId && /^\d+$/.test(platform_fan_id)) return platform_fan_id === fan.accountId;
  return [fan.handle, fan.name].map(handleKey).includes(handleKey(handle));
}
