import { createStore, type StoreApi } from 'zustand/vanilla';
import { every, type Timer } from '../../../shared/clock.ts';
import type { FanEarningsContext } from '../../../shared/fansly/fan-earnings.ts';
import type { AppWindow } from '../../shell/app-window.ts';
import { messageOf } from '../../shell/data/service.ts';
import { partitionOf, type Front } from '../pages/front.ts';
import { handleKey } from '../pages/page-state.ts';
import type { OpenChat } from '../scripts/chat-scripts.ts';

const VERIFY_MS = 10_000;
const REFRESH_MS = 60_000;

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

const idle: FanContextState = { key: '', status: 'idle', data: null, error: '' };

/** Follows the open chat with what its fan has bought, read live from Fansly. */
export interface FanHistory {
  state: StoreApi<FanContextState>;
  /** Somebody has bought something. */
  refresh(): void;
  start(): () => void;
}

export function createFanHistory(app: AppWindow, front: StoreApi<Front>): FanHistory {
  const { environment, preferences, texts } = app;
  const { bridge, clock } = environment;
  const state = createStore<FanContextState>(() => idle);
  const cache = new Map<string, FanCommerce>();
  const running = new Map<string, Promise<FanCommerce>>();
  let current = '';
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
    if ((openChat()?.key ?? '') !== current) begin();
  };

  return {
    state,
    refresh: () => {
      if (current) begin();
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
