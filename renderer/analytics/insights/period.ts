import { monthEndDay } from '../../shell/calendar.ts';
import { addDays, daysBetween } from '../days.ts';

export const tabs = ['overview', 'weeks', 'revenue', 'fans', 'content', 'ai'] as const;
export type Tab = (typeof tabs)[number];
export const periodRanges = ['today', '7d', '30d', 'month', 'custom'] as const;
export type PeriodRange = (typeof periodRanges)[number];
export type CompareMode = 'previous' | 'weekday' | 'month' | 'custom';

/** Both days belong to it. Days are calendar text, and compared as such. */
export interface DaySpan {
  from: string;
  to: string;
}

/** What the user has chosen on the insights screen. */
export interface PeriodChoice {
  range: PeriodRange;
  endDay: string;
  /** `YYYY-MM` */
  month: string;
  custom: DaySpan;
  compareMode: CompareMode;
  customComparison: DaySpan;
}

export interface Period extends DaySpan {
  /** A month that isn't over has as many as have begun. */
  calendarDays: number;
}

const lengths = { today: 1, '7d': 7, '30d': 30 };

export const holds = ({ from, to }: DaySpan, day: string) => day >= from && day <= to;

export function periodOf({ range, endDay, month, custom }: PeriodChoice, today: string): Period {
  if (range === 'custom') return withDays(custom, custom.to);
  if (range === 'month') {
    const span = { from: `${month}-01`, to: monthEndDay(month) };
    return withDays(span, span.to < today ? span.to : today);
  }
  return withDays({ from: addDays(endDay, 1 - lengths[range]), to: endDay }, endDay);
}

const withDays = (span: DaySpan, lastCounted: string): Period => ({
  ...span,
  calendarDays: Math.max(1, daysBetween(span.from, lastCounted) + 1 || 1),
});

/**
 * The days that the period is measured against; empty when none are. They are as many as the period's own, whether or
 * not each has been synced, so that the two never overlap.
 */
export function comparisonOf(choice: PeriodChoice, period: Period): DaySpan {
  const { compareMode, customComparison, range, month } = choice;
  if (compareMode === 'custom') return customComparison;
  if (compareMode === 'previous' && range === 'month') {
    const to = addDays(`${month}-01`, -1);
    return { from: `${to.slice(0, 7)}-01`, to };
  }
  const back = { previous: period.calendarDays, weekday: 7, month: 30 }[compareMode];
  const from = addDays(period.from, -back);
  return { from, to: addDays(from, period.calendarDays - 1) };
}

export const isSpan = ({ from, to }: DaySpan) => from !== '' && to !== '' && from <= to;
