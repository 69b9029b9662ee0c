/** The questions that pages ask with `alert`, `confirm` and `prompt`. */
import type { ControlledFrame, DialogEvent } from './controlled-frame.ts';
import { ask } from './host-dialogs.ts';

/** Questions closer than this to each other come in a row. */
const ROW_MS = 60_000;
/** A page that is allowed no more goes on asking, maybe without end, and shall not keep anybody busy with it. */
const SILENT_ANSWER_MS = 500;

interface Asker {
  /** Its questions come one after the other. */
  turn: Promise<void>;
  lastAnswer: number;
  silenced: boolean;
}

const askers = new WeakMap<ControlledFrame, Asker>();

/** The user has loaded the page anew, and it may ask again. */
export const mayAskAgain = (frame: ControlledFrame): void => void askers.delete(frame);

export function answerQuestion(frame: ControlledFrame, event: DialogEvent): void {
  event.preventDefault();
  const asker = askers.get(frame) ?? { turn: Promise.resolve(), lastAnswer: -Infinity, silenced: false };
  askers.set(frame, asker);
  // Whatever goes wrong with one question, the page would wait for ever for the answer to the next.
  asker.turn = asker.turn.then(() => answer(frame, event, asker)).catch(() => event.dialog.cancel());
}

async function answer(frame: ControlledFrame, event: DialogEvent, asker: Asker): Promise<void> {
  const { messageType, messageText, dialog } = event;
  if (asker.silenced) return void setTimeout(() => dialog.cancel(), SILENT_ANSWER_MS);

  const isOwn = frame.className === 'app';
  const again = !isOwn && performance.now() - asker.lastAnswer < ROW_MS;
  const buttons = [
    ...(again ? ['Allow no more from this page'] : []),
    ...(messageType === 'alert' ? [] : ['Cancel']),
    'OK',
  ];
  const ok = buttons.length - 1;
  const reply = await ask(frame.ownerDocument, {
    // Another site's question must not pass for one of the app's.
    ...(!isOwn && { title: new URL(frame.src).host }),
    message: messageText,
    detail: '',
    buttons,
    primary: ok,
    cancel: messageType === 'alert' ? ok : ok - 1,
    ...(messageType === 'prompt' && { text: '' }),
  });
  asker.lastAnswer = performance.now();
  asker.silenced = again && reply.button === 0;
  if (reply.button === ok) dialog.ok(reply.text);
  else dialog.cancel();
}
