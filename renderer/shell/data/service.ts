import type { Environment } from '../environment.ts';

export interface RequestOptions {
  method?: 'GET' | 'POST' | 'PATCH' | 'PUT' | 'DELETE';
  /** Sent as JSON. */
  body?: unknown;
  signal?: AbortSignal;
}

/** How one request ended: with a status, or without an answer. */
export type RequestOutcome =
  { path: string; status: number; headers: Headers } | { path: string; error: unknown };

/** The way to the local service, which every request of the window takes. */
export interface Service {
  send(path: string, options?: RequestOptions): Promise<Response>;
  /** Hears of every request's outcome until the function returned is called. */
  observe(observer: (outcome: RequestOutcome) => void): () => void;
}

type JsonObject = Record<string, unknown>;

export function createService(
  { fetch }: Pick<Environment, 'fetch'>,
  unreachableMessage: () => string,
): Service {
  const observers = new Set<(outcome: RequestOutcome) => void>();
  const report = (outcome: RequestOutcome) => observers.forEach((observer) => observer(outcome));
  return {
    async send(path, { method = 'GET', body, signal } = {}) {
      try {
        const response = await fetch(path, {
          method,
          credentials: 'include',
          signal,
          ...(body !== undefined && {
            headers: { 'Content-Type': 'application/json' },
            body: JSON.stringify(body),
          }),
        });
        report({ path, status: response.status, headers: response.headers });
        return response;
      } catch (error) {
        if (signal?.aborted) throw error;
        report({ path, error });
        throw new Error(unreachableMessage(), { cause: error });
      }
    },
    observe(observer) {
      observers.add(observer);
      return () => observers.delete(observer);
    },
  };
}

/** The answer's JSON object; an answer without one reads as empty. */
export async function readObject(response: Response): Promise<JsonObject> {
  const body: unknown = await response.json().catch(() => null);
  return typeof body === 'object' && body !== null ? (body as JsonObject) : {};
}

/** An action of the user: its answer, or an error that says what the service said, else the fallback. */
export async function act<Answer = JsonObject>(
  service: Service,
  path: string,
  options: RequestOptions,
  fallback: string,
): Promise<Answer> {
  const response = await service.send(path, options);
  const body = await readObject(response);
  if (!response.ok) throw new Error(textOr(body.error, fallback));
  return body as Answer;
}

export const textOr = (value: unknown, fallback: string) =>
  typeof value === 'string' && value ? value : fallback;

export const messageOf = (error: unknown, fallback: string) =>
  textOr(error instanceof Error ? error.message : undefined, fallback);
