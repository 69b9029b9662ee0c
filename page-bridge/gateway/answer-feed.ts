/** Hears an answer and the address it came from. With true the answer is taken, and nobody after it hears of it. */
export type AnswerListener = (address: URL, answer: object) => boolean | void;

/** What the gateway learns for one reader may serve the others too. */
export function createAnswerFeed() {
  const listeners: AnswerListener[] = [];

  async function read(address: URL, copy: Response) {
    const answer = (await copy.json()) as unknown;
    if (typeof answer !== 'object' || answer === null) return;
    listeners.some((listener) => listener(address, answer) === true);
  }

  return {
    onAnswer: (listener: AnswerListener) => void listeners.push(listener),
    /** The caller's own response stays untouched. */
    hear(address: string, response: Response): void {
      // An answer that is no JSON, or never ends, concerns only the one who asked.
      read(new URL(address), response.clone()).catch(() => undefined);
    },
  };
}
