/**
 * Staging means sending: the page in front sends a script, by up to three ways. The page itself sees to it that a fan
 * gets nothing twice.
 */
import type { Clock } from '../../../shared/clock.ts';
import type { DesktopBridge } from '../../../shared/desktop-bridge.ts';
import type { EmbeddedPageElement, EmbeddedPageEvent } from '../../../shared/embedded-page.ts';
import { HOST_CHANNEL, type ComposerBox, type HostMessage } from '../../../shared/fansly/host-messages.ts';
import { pageJobs } from '../../../shared/fansly/page-channels.ts';
import type { ScriptMediaItem } from '../../../shared/scripts.ts';
import { failedStage, stepsOf, type StageResult } from './stage-result.ts';

export interface ComposerPayload {
  text: string;
  priceCents: number;
  /** Locked behind the price. */
  paidMedia: ScriptMediaItem[];
  previewMedia: ScriptMediaItem[];
  /** Where the page's message field was last. */
  composerRect: ComposerBox | null;
  stageMode: 'full' | 'quick';
}

export interface StagePlace {
  creatorId: number;
  partition: string;
  element: EmbeddedPageElement | undefined;
}

interface StagingNeeds {
  clock: Clock;
  bridge: Pick<DesktopBridge, 'stageFanslyComposer'>;
}

const SHORTEST_WAIT_MS = 800;
const TEXT_ALONE_WAIT_MS = 4_000;

export async function stageScriptInComposer(
  needs: StagingNeeds,
  { creatorId, partition, element }: StagePlace,
  payload: ComposerPayload,
  { maxWaitMs = 2_000 } = {},
): Promise<StageResult> {
  const { bridge, clock } = needs;
  const wait = Math.max(SHORTEST_WAIT_MS, maxWaitMs);
  element?.focusPage();

  const throughShell = async (composerPayload: object, waitMs: number) => {
    const asked = bridge.stageFanslyComposer?.(partition, composerPayload, creatorId);
    const answer = asked?.catch(() => undefined);
    return answer && within(clock, waitMs, answer as Promise<StageResult | undefined>);
  };

  const relayed = await throughShell(payload, wait);
  if (relayed && isDecided(relayed)) return relayed;
  const direct = await stageComposerViaWebview(needs, element, payload, wait);
  if (isDecided(direct)) return direct;

  if (payload.stageMode === 'full' && payload.text) {
    const textAlone = {
      text: payload.text,
      priceCents: 0,
      paidMedia: [],
      previewMedia: [],
      stageMode: 'quick',
    };
    const result = await throughShell(textAlone, Math.min(wait, TEXT_ALONE_WAIT_MS));
    if (result?.ok) return { ...result, partial: true, steps: [...stepsOf(direct), ...stepsOf(result)] };
  }
  return direct.reason ? direct : failedStage('stage_failed');
}

/** Another way is only tried while nobody has said how the last one went. */
const isDecided = ({ ok, reason }: StageResult) => ok || Boolean(reason && reason !== 'stage_timeout');

const within = <Answer>(
  clock: Clock,
  waitMs: number,
  answer: Promise<Answer>,
): Promise<Answer | StageResult> =>
  new Promise((resolve) => {
    const timer = clock.after(waitMs, () => resolve(failedStage('stage_timeout')));
    void answer.then((value) => {
      timer.cancel();
      resolve(value);
    });
  });

function stageComposerViaWebview(
  { clock }: Pick<StagingNeeds, 'clock'>,
  element: EmbeddedPageElement | undefined,
  payload: object,
  timeoutMs = 2_000,
): Promise<StageResult> {
  if (!element?.send) return Promise.resolve(failedStage('no_webview'));
  const requestId = `stage-${clock.millis()}-${Math.random().toString(36).slice(2, 8).padEnd(6, '0')}`;
  const listening = new AbortController();
  const answer = new Promise<StageResult>((resolve) => {
    const hear = (event: Event) => {
      const { channel, payload: said } = (event as EmbeddedPageEvent<'page-message'>).detail;
      const message = said as Partial<HostMessage<'stage-composer-result'>> | undefined;
      if (channel !== HOST_CHANNEL || message?.type !== 'stage-composer-result') return;
      if (message.payload?.requestId !== requestId) return;
      const { result } = message.payload;
      resolve(typeof result === 'object' && result ? (result as StageResult) : failedStage('empty_result'));
    };
    element.addEventListener('page-message', hear, { signal: listening.signal });
    try {
      element.focusPage();
      element.send(pageJobs['stage-composer'].request, { ...payload, __requestId: requestId });
    } catch {
      resolve(failedStage('ipc_send_failed'));
    }
  });
  return within(clock, timeoutMs, answer).finally(() => listening.abort());
}
