/*
 * Turns what a request says about a script's texts, price and tags into values fit to store. Texts
 * and price that break a limit are refused with the field's name, whereas tags that don't fit are
 * dropped silently.
 */
import { refuse } from '../../base/errors.ts';
import { type JsonObject, safeJsonArray, toNumber, toText } from '../../base/values.ts';

const MAX_SCRIPT_TITLE_LENGTH = 64;
const MAX_SCRIPT_BODY_LENGTH = 4000;
const MAX_SCRIPT_NOTES_LENGTH = 1000;
/**
 * The limit itself is still allowed.
 */
export const MAX_SCRIPT_PRICE_CENTS = 100_000;
const maxCategoryLength = 40;
const maxTags = 12;
const maxTagLength = 32;

/**
 * The names are those of the table's columns, so a stored row can be passed as the fallback.
 */
export interface ScriptTexts {
  title: string;
  body: string;
  internal_notes: string;
  category: string;
  price_cents: number;
}

/** The script's texts and price from a request body; what it leaves out stays as stored. */
export function readScriptTexts(input: JsonObject, stored?: ScriptTexts): ScriptTexts {
  // Null counts as left out and keeps the stored text; an empty string replaces it.
  const text = (name: Exclude<keyof ScriptTexts, 'price_cents'>) =>
    toText(input[name] ?? stored?.[name]).trim();
  const atMost = (value: string, length: number, label: string, field: string) => {
    if (value.length > length) refuse(422, `${label} can contain at most ${length} characters`, { field });
    return value;
  };
  if (!text('title')) refuse(400, 'Title is required');
  return {
    title: atMost(text('title'), MAX_SCRIPT_TITLE_LENGTH, 'Title', 'title'),
    body: atMost(text('body'), MAX_SCRIPT_BODY_LENGTH, 'Message', 'body'),
    internal_notes: atMost(
      text('internal_notes'),
      MAX_SCRIPT_NOTES_LENGTH,
      'Internal notes',
      'internal_notes',
    ),
    category: atMost(text('category'), maxCategoryLength, 'Category', 'category') || 'All',
    price_cents:
      normalizeScriptPriceCents(input.price_cents ?? stored?.price_cents) ??
      refuse(422, `Price must be a whole number between 0 and ${MAX_SCRIPT_PRICE_CENTS} cents`, {
        field: 'price_cents',
      }),
  };
}

/**
 * Null or nothing means 0, and "1500" gives 1500. For 12.5, -1 or 100001 the result is null, which
 * the caller must tell apart from a free 0.
 */
export function normalizeScriptPriceCents(value: unknown): number | null {
  const price = toNumber(value ?? 0, NaN);
  return Number.isSafeInteger(price) && price >= 0 && price <= MAX_SCRIPT_PRICE_CENTS ? price : null;
}

/** The tags of a JSON text, cleaned: plain text, none twice whatever its case, and not too many. */
export function parseScriptTags(raw: string): string[] {
  // Keyed by lower case, so the first spelling stays and the order is that of the input.
  const tags = new Map<string, string>();
  for (const entry of safeJsonArray(raw)) {
    const tag = toText(entry)
      .replace(/[\u0000-\u001f<>]/g, '')
      .trim();
    const key = tag.toLowerCase();
    // A tag that is too long is left out, not cut, and doesn't count towards the limit.
    if (tag && tag.length <= maxTagLength && !tags.has(key) && tags.size < maxTags) tags.set(key, tag);
  }
  return [...tags.values()];
}
