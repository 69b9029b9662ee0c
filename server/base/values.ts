/** Lenient readers for values from outside and from JSON columns: what doesn't fit becomes a harmless default. */

/** An amount in currency units as integer cents, halves rounded up. */
export const cents = (amount: unknown): number => Math.round(toNumber(amount) * 100);

export type JsonObject = Record<string, unknown>;

export const isRecord = (value: unknown): value is JsonObject =>
  typeof value === 'object' && value !== null && !Array.isArray(value);

/** A record from outside, such as a request's body; what is none counts as empty. */
export const recordOf = (value: unknown): JsonObject => (isRecord(value) ? value : {});

function parse(text: unknown): unknown {
  if (typeof text !== 'string' || !text) return undefined;
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

/** The object or array that a JSON text holds, else `{}`. */
export function safeJson(text: unknown): JsonObject | unknown[] {
  const value = parse(text);
  return typeof value === 'object' && value !== null ? (value as JsonObject | unknown[]) : {};
}

export function safeJsonArray(text: unknown): unknown[] {
  return parseJsonArray(typeof text === 'string' ? text : '');
}

/** A value that is already an array stays as it is; a JSON text of an array is parsed. */
export function parseJsonArray(value: unknown, fallback: unknown[] = []): unknown[] {
  if (Array.isArray(value)) return value;
  const parsed = parse(value);
  return Array.isArray(parsed) ? parsed : fallback;
}

export const boolish = (value: unknown): boolean =>
  value === true || value === 1 || value === '1' || value === 'true';

/** The value as a number when that is an integer above 0, else null: how ids from outside are read. */
export function toNullableInt(value: unknown): number | null {
  const number = typeof value === 'string' || typeof value === 'number' ? Number(value) : NaN;
  return Number.isSafeInteger(number) && number > 0 ? number : null;
}

/** A scalar from a JSON body as text: numbers are written out, everything that is no scalar counts as absent. */
export function toText(value: unknown): string {
  if (typeof value === 'string') return value;
  return typeof value === 'number' || typeof value === 'boolean' ? String(value) : '';
}

/** Like `toText`, but an empty or absent value is null, as optional columns want it. */
export const toNullableText = (value: unknown): string | null => toText(value) || null;

/** A finite number from a JSON body, else the fallback. */
export function toNumber(value: unknown, fallback = 0): number {
  const number = typeof value === 'string' && value.trim() ? Number(value) : value;
  return typeof number === 'number' && Number.isFinite(number) ? number : fallback;
}
