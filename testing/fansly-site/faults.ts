/**
 * What a test can make the site do wrong, or slowly.
 *
 *     site.faults.answer('/message', { method: 'POST', status: 429, retryAfter: 90, times: 1 });
 *     site.faults.answer('/messaging/groups', { hang: 'body' });
 *     site.faults.nextMessage = { hiddenForReads: 2 };
 */
import type { LoggedRequest } from './request-log.ts';

export interface AnswerFault {
  method?: string;
  /** Which of the requests to the path are meant; all by default. */
  when?: (request: LoggedRequest) => boolean;
  /** Ends the fault after so many answers. */
  times?: number;
  /** Waits before the request is answered, or handled at all. */
  delayMs?: number;
  status?: number;
  /** The `Retry-After` header. */
  retryAfter?: number | string;
  /** Replaces the JSON answer. */
  body?: unknown;
  /** Never answers, or never ends its answer. What the request asks for still happens. */
  hang?: 'headers' | 'body';
  /** Breaks the connection; for a page, its load fails. A browser tries once more by itself. */
  abort?: boolean;
}

export interface MessageFault {
  /** The chat shows the message only after it was read so many times, or once a test sets this to 0. */
  hiddenForReads?: number;
  withoutAttachments?: boolean;
  /** The answer to the sender lacks id and attachments. */
  silent?: boolean;
}

export interface MediumFault {
  /** The price that the medium gets, in thousandths of a dollar. */
  price?: number;
  withoutPermissions?: boolean;
  /** A bundle's price is missing in the answer alone. */
  unnamedPrice?: boolean;
}

interface ActiveFault extends AnswerFault {
  path: string;
}

export class Faults {
  /** Meets the next message that is sent. */
  nextMessage: MessageFault | null = null;
  /** Meets the next medium or bundle that is made. */
  nextMedium: MediumFault | null = null;
  readonly #active = new Set<ActiveFault>();

  /**
   * Changes the answers to one path of the API or of the pages, until the returned function is called. The newest
   * fault for a request counts.
   */
  answer(path: string, fault: AnswerFault): () => void {
    const active = { path, ...fault };
    this.#active.add(active);
    return () => void this.#active.delete(active);
  }

  clear(): void {
    this.#active.clear();
    this.nextMessage = null;
    this.nextMedium = null;
  }

  take(request: LoggedRequest): AnswerFault | undefined {
    const fault = [...this.#active]
      .reverse()
      .find(
        ({ path, method, when }) =>
          (request.path === path || request.path === `/api/v1${path}`) &&
          (!method || method === request.method) &&
          (!when || when(request)),
      );
    if (fault?.times !== undefined && --fault.times <= 0) this.#active.delete(fault);
    return fault;
  }

  takeMessageFault(): MessageFault {
    const fault = this.nextMessage ?? {};
    this.nextMessage = null;
    return fault;
  }

  takeMediumFault(): MediumFault {
    const fault = this.nextMedium ?? {};
    this.nextMedium = null;
    return fault;
  }
}
