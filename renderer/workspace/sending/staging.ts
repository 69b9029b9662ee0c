/**
 * Staging means sending: the page in front sends a script, by up to three ways. The page itself sees to it that a fan
 * gets nothing twice.
 */
import type { Clock } from '../../../shared/clock.ts';
import type { DesktopBridge } from '../../../shared/desktop-bridge.ts';
import type { EmbeddedPageElement, EmbeddedPageEvent } from '../../../shared/embedded-page.ts';
import { HOST_CHANNEL, type ComposerBox, type HostMessage } from '../../../shared/fansly/host-messages.ts';
import { pageJobs } from '../../../shared/fansly/page-channels.ts';
import { interruptedStaging, type StagedFor } from '../../../shared/fansly/staging.ts';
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

/** Where a message goes, from the click to its last try. */
export interface StagePlace {
  creatorId: number;
  partition: string;
  element: EmbeddedPageElement | undefined;
  /** Whether the user looks at the page. Another one keeps the keyboard. */
  isInFront: () => boolean;
  chat: Pick<StagedFor, 'groupId' | 'handle'>;
}

interface StagingNeeds {
  clock: Clock;
  bridge: Pick<DesktopBridge, 'stageFanslyComposer'>;
  /** The page was replaced or crashed in the middle of it. Finding out what became of the message may take a minute. */
  onInterrupted?: () => void;
}

const SHORTEST_WAIT_MS = 800;
const TEXT_ALONE_WAIT_MS = 20_000;
/** What the page needs to answer once the message has left. */
const ANSWER_MS = 500;
/** After this time a message that left an interrupted page is in its chat, or never will be. */
const LOOKING_MS = 90_000;
const LOOK_PAUSE_MS = 3_000;

export async function stageScriptInComposer(
  needs: StagingNeeds,
  { creatorId, partition, element, isInFront, chat }: StagePlace,
  payload: ComposerPayload,
  { maxWaitMs = 2_000 } = {},
): Promise<StageResult> {
  const { bridge, clock } = needs;
  const wait = Math.max(SHORTEST_WAIT_MS, maxWaitMs);
  const id = `stage-${clock.millis()}-${randomLetters()}`;
  const within = (waitMs: number): StagedFor => ({
    ...chat,
    id,
    until: clock.millis() + Math.max(0, waitMs - ANSWER_MS),
  });
  const request = { ...payload, stagedFor: within(2 * wait) };
  if (isInFront()) element?.focusPage();

  const result = await stage();
  return result.interrupted ? findOutcome(result) : result;

  async function throughShell(composerPayload: object, waitMs: number) {
    const asked = bridge.stageFanslyComposer?.(partition, composerPayload, creatorId);
    const answer = asked?.catch(() => undefined);
    return answer && answerWithin(clock, waitMs, answer as Promise<StageResult | undefined>);
  }

  async function stage(): Promise<StageResult> {
    const relayed = await throughShell(request, wait);
    if (relayed && isDecided(relayed)) return relayed;
    const direct = await stageComposerViaWebview(needs, { element, isInFront }, request, wait);
    if (isDecided(direct)) return direct;

    if (payload.stageMode === 'full' && payload.text) {
      const textWaitMs = Math.min(wait, TEXT_ALONE_WAIT_MS);
      const textAlone = {
        text: payload.text,
        priceCents: 0,
        paidMedia: [],
        previewMedia: [],
        stageMode: 'quick',
        stagedFor: within(textWaitMs),
      };
      const result = await throughShell(textAlone, textWaitMs);
      if (result?.ok) return { ...result, partial: true, steps: [...stepsOf(direct), ...stepsOf(result)] };
      // The page refuses the text because the whole message has left after all.
      if (result?.reason === interruptedStaging.reason) return interruptedStaging;
    }
    return direct.reason ? direct : failedStage('stage_failed');
  }

  /** Nothing is sent again. Each later page of the creator knows what the last one let go, and looks for it in the chat. */
  async function findOutcome(unsettled: StageResult): Promise<StageResult> {
    needs.onInterrupted?.();
    const end = clock.millis() + LOOKING_MS;
    while (clock.millis() < end) {
      await new Promise<void>((resolve) => void clock.after(LOOK_PAUSE_MS, resolve));
      const found = await throughShell({ ...request, onlyLook: true }, end - clock.millis());
      if (found?.ok || found?.reason === 'stage_failed') return found;
      if (!found) break;
    }
    return unsettled;
  }
}

const randomLetters = () => Math.random().toString(36).slice(2, 8).padEnd(6, '0');

/** Another way is only tried while nobody has said how the last one went. */
const isDecided = ({ ok, reason }: StageResult) => ok || Boolean(reason && reason !== 'stage_timeout');

const answerWithin = <Answer>(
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
  { element, isInFront }: Pick<StagePlace, 'element' | 'isInFront'>,
  payload: object,
  timeoutMs = 2_000,
): Promise<StageResult> {
  if (!element?.send) return Promise.resolve(failedStage('no_webview'));
  const requestId = `stage-${clock.millis()}-${randomLetters()}`;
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
    const { signal } = listening;
    const interrupt = () => resolve(interruptedStaging);
    element.addEventListener('page-message', hear, { signal });
    element.addEventListener('page-crashed', interrupt, { signal });
    element.addEventListener(
      'page-navigate',
      (event) => (event as EmbeddedPageEvent<'page-navigate'>).detail.withinPage || interrupt(),
      { signal },
    );
    try {
      if (isInFront()) element.focusPage();
      element.send(pageJobs['stage-composer'].request, { ...payload, __requestId: requestId });
    } catch {
      resolve(failedStage('ipc_send_failed'));
    }
  });
  return answerWithin(clock, timeoutMs, answer).finally(() => listening.abort());
}
