import { notDelivered, type ReplyQueueItem } from '../../shared/agent.ts';
import type { Texts } from '../shell/texts/texts.tsx';
import { type DeskState, isUsed } from './desk/state.ts';

type Say = Texts['say'];

export const fanName = ({ displayName, handle }: ReplyQueueItem) => displayName || handle || 'Fansly fan';

const runtimeErrors: [terms: string[], english: string, swedish: string][] = [
  [
    ['ondi_sync_timeout', 'sync timeout'],
    'Fansly responded too slowly. Ondi will retry without starting a second sync.',
    'Fansly svarade för långsamt. Ondi provar igen utan att starta en extra synkning.',
  ],
  [
    ['fansly_session_not_authenticated', 'fansly_session_unavailable'],
    'The Fansly session must be reconnected for this creator.',
    'Fansly-sessionen behöver anslutas igen för den här modellen.',
  ],
  [
    ['ondi_creator_not_allowed'],
    "Ondi isn't used for this creator.",
    'Ondi används inte för den här modellen.',
  ],
  [
    ['cloud', 'workspace'],
    'Dovra Cloud is temporarily unavailable. No unverified local data is being used.',
    'Dovra Cloud är tillfälligt otillgängligt. Ingen overifierad lokal data används.',
  ],
  [
    ['ondi_send_timeout', 'delivery', 'api_post_failed'],
    'Delivery could not be verified. It remains safely queued for another attempt.',
    'Skickningen kunde inte verifieras. Den ligger kvar säkert för ett nytt försök.',
  ],
  [
    ['generation', 'model', 'upstream', 'http 5'],
    'The Ondi engine is not responding. The circuit breaker is limiting new attempts.',
    'Ondi-motorn svarar inte just nu. Stoppkretsen begränsar nya försök.',
  ],
  [
    [''],
    'Ondi encountered a technical error. Open diagnostics for details.',
    'Ondi stötte på ett tekniskt fel. Öppna diagnostiken för detaljer.',
  ],
];

/** What an operator reads for an error code or text. */
export function describeOndiRuntimeError(error: string, say: Say): string {
  const text = error.trim().toLowerCase();
  if (!text) return '';
  const [, english, swedish] = runtimeErrors.find(([terms]) => terms.some((term) => text.includes(term)))!;
  return say(english, swedish);
}

/** What an operator reads on a draft whose last send failed. */
export function describeDeliveryError(error: string, say: Say): string {
  if (error === notDelivered) {
    return say(
      'This message was not sent: the chat had gone on. Read it once more before you approve.',
      'Meddelandet skickades inte: chatten hade gått vidare. Läs den en gång till innan du godkänner.',
    );
  }
  if (error.startsWith('fansly_api_rejected')) {
    return say(
      'This message was not sent: Fansly refused it.',
      'Meddelandet skickades inte: Fansly tog inte emot det.',
    );
  }
  return error;
}

/** Why a desk has nothing to show, where the agent doesn't work for its creator. */
export const describeUnused = (state: Pick<DeskState, 'runtime'>, say: Say): string =>
  isUsed(state) ? '' : describeOndiRuntimeError('ondi_creator_not_allowed', say);

/** How long ago, in a few characters. */
export function formatRelativeAge(time: string, now: number, say: Say): string {
  const minutes = Math.floor(Math.max(0, now - Date.parse(time)) / 60_000);
  if (minutes < 1) return say('just now', 'nyss');
  if (minutes < 60) return say(`${minutes}m ago`, `${minutes} min sedan`);
  const hours = Math.floor(minutes / 60);
  return say(`${hours}h ago`, `${hours} h sedan`);
}

export const linesOf = (text: string): string[] => text.split(/\r?\n/);
