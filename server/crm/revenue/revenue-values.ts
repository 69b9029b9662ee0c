import { createHash } from 'node:crypto';
import { localDay, parseInstant } from '../../base/clock.ts';
import { toNumber, toText } from '../../base/values.ts';

// How the revenue ledger reads types, days and amounts that come from outside.

const spellings = {
  tip: ['tip', 'tips', 'tip_received', 'tip-received'],
  media: [
    'purchase',
    'unlock',
    'media_unlock',
    'media',
    'ppv',
    'ppv_unlock',
    'media_set',
    'media_sets',
    'set_unlock',
    'media_sale',
  ],
  subscription: ['subscription', 'subscriptions', 'sub', 'renewal', 'renewals', 'monthly', 'recurring'],
  live: ['live', 'lives', 'live_stream', 'tipjar_live', 'live-chat'],
  locked_text: ['locked_text', 'lockedtext', 'text_unlock', 'locked_text_unlock'],
  other: [],
} satisfies Record<string, string[]>;

export type RevenueType = keyof typeof spellings;

const typeOf = new Map(
  Object.entries(spellings).flatMap(([type, words]) => words.map((word) => [word, type as RevenueType])),
);

export const normalizeRevenueType = (type: unknown): RevenueType =>
  typeOf.get(toText(type).toLowerCase().trim()) ?? 'other';

/**
 * The day that a value belongs to: a bare day is itself in every time zone, an instant falls on this machine's
 * calendar, and whatever is neither counts as today.
 */
export function toIsoDay(value: unknown, now: number): string {
  const text = toText(value);
  const instant = parseInstant(text);
  // The platform takes a "5" for a day in May.
  if (Number.isNaN(instant) || !/^\d{4}-\d\d-\d\d/.test(text)) return localDay(now);
  if (!/^\d{4}-\d\d-\d\d$/.test(text)) return localDay(instant);
  // February 31 is read as a day in March.
  return new Date(instant).toISOString().startsWith(text) ? text : localDay(now);
}

/** A whole number of cents, never below 0. */
export const normalizeMoney = (value: unknown): number => Math.max(0, Math.round(toNumber(value)));

export const normalizeJson = (value: unknown): string => (value ? JSON.stringify(value) : '');

/** Equal parts in equal order give an equal hash on every machine: hashes travel with the workspace. */
export const createRevenueSourceHash = (parts: Record<string, string | number | null>): string =>
  createHash('sha256').update(JSON.stringify(parts)).digest('hex');
