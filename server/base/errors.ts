/**
 * A refusal that a route means to give: its status and whole JSON body. Throwing one ends the request; the API
 * error handler answers it as it stands and doesn't report it as a failure of ours.
 */
export class ApiError extends Error {
  constructor(
    readonly httpStatus: number,
    readonly body: { error: string; code?: string } & Record<string, unknown>,
  ) {
    super(body.error);
  }
}

/** Ends the request with a status, a sentence for the user and whatever else the caller branches on. */
export function refuse(status: number, error: string, more: Record<string, unknown> = {}): never {
  throw new ApiError(status, { error, ...more });
}

/** An unexpected state with a stable code, which the API error handler maps to an answer. */
export class CodedError extends Error {
  constructor(
    message: string,
    readonly code: string,
    readonly httpStatus?: number,
  ) {
    super(message);
  }
}

export const errorMessage = (error: unknown): string =>
  error instanceof Error ? error.message : String(error);
