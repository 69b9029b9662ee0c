import type { Request, Response } from 'express';

export interface PageRequest {
  limit: number;
  offset: number;
}

/** Reads `limit` and `cursor` of a list request; what can't be read falls back to the first page. */
export function listPage(
  request: Pick<Request, 'query'>,
  { defaultLimit = 80, maxLimit = 200 } = {},
): PageRequest {
  const wanted = Number.parseInt(queryText(request.query.limit), 10);
  const limit = Math.min(maxLimit, Math.max(1, Number.isNaN(wanted) ? defaultLimit : wanted));
  const decoded = Buffer.from(queryText(request.query.cursor), 'base64url').toString('latin1');
  const offset = /^\d+$/.test(decoded) ? Number(decoded) : 0;
  return { limit, offset: Number.isSafeInteger(offset) ? offset : 0 };
}

export const pageCursor = (offset: number): string => Buffer.from(String(offset)).toString('base64url');

/** A query parameter as text; a repeated or nested one counts as absent. */
export const queryText = (value: unknown): string => (typeof value === 'string' ? value : '');

/** Answers one page. The caller hands over up to `limit + 1` rows, which tells whether there is more. */
export function sendListPage(
  response: Response,
  rows: unknown[],
  page: PageRequest & { total: number },
): void {
  const shown = rows.slice(0, page.limit);
  const end = page.offset + shown.length;
  response.set({
    'X-Total-Count': String(page.total),
    'X-Page-Size': String(shown.length),
    'Access-Control-Expose-Headers': 'X-Total-Count, X-Page-Size, X-Next-Cursor',
  });
  if (rows.length > page.limit || end < page.total) response.set('X-Next-Cursor', pageCursor(end));
  response.json(shown);
}
