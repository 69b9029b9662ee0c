import { createHash } from 'node:crypto';
import { type RevenueType, revenueTypeOf } from '../../../shared/revenue-types.ts';
import { type Calendar, isDay } from '../../../shared/calendar.ts';
import { parseInstant } from '../../base/clock.ts';
import { toNumber, toText } from '../../base/values.ts';

export type { RevenueType };

// How the revenue ledger reads types, days and amounts that come from outside.

export const normalizeRevenueType = (type: unknown): RevenueType => revenueTypeOf(toText(type));

/**
 * The day that a value belongs to: a bare day is itself in every time zone, an instant falls on the workspace's
 * calendar, and whatever is neither counts as today.
 */
export function toIsoDay(value: unknown, calendar: Calendar, now: number): string {
  const text = toText(value);
  const instant = parseInstant(text);
  // The platform takes a "5" for a day in May.
  if (Number.isNaN(instant) || !/^\d{4}-\d\d-\d\d/.test(text)) return calendar.dayOf(now);
  if (text.length > 10) return calendar.dayOf(instant);
  // It reads February 31 as a day in March.
  return isDay(text) ? text : calendar.dayOf(now);
}

/** A whole number of cents. Refunds may take more than there was. */
export const toCents = (value: unknown): number => Math.round(toNumber(value)) || 0;

/** The same for what can't be less than nothing. */
export const normalizeMoney = (value: unknown): number => Math.max(0, toCents(value));

export const normalizeJson = (value: unknown): string => (value ? JSON.stringify(value) : '');

/** Equal parts in equal order give an equal hash on every machine: hashes travel with the workspace. */
export const createRevenueSourceHash = (parts: Record<string, string | number | null>): string =>
  createHash('sha256').update(JSON.stringify(parts)).digest('hex');
