import { useMemo, useState } from 'react';
import { useStore } from 'zustand';
import { monthEndDay } from '../../shell/calendar.ts';
import type { AnalysisContext } from '../../shell/state/navigation.ts';
import { useAppWindow, useToday } from '../../shell/window-context.tsx';
import { isChosen, type DashboardData } from '../data/dashboard-data.ts';
import { addDays } from '../days.ts';
import { insightsModel } from './model.ts';
import {
  periodRanges,
  tabs,
  type CompareMode,
  type DaySpan,
  type PeriodChoice,
  type PeriodRange,
  type Tab,
} from './period.ts';
import type { WeekRow } from './weeks.ts';

interface InsightsState extends PeriodChoice {
  tab: Tab;
  compare: boolean;
  /** The one module that takes the whole width. */
  expanded: string | null;
}

export type Insights = ReturnType<typeof useInsights>;

/** The state of the insights screen and all that changes it. It starts from the link that led here. */
export function useInsights(data: DashboardData) {
  const { navigation } = useAppWindow();
  const figures = useStore(data.state);
  const { dashboard, scope } = figures;
  const context = useStore(navigation.state, ({ analysis }) => analysis);
  const today = useToday();
  const [state, setState] = useState<InsightsState>(() => ({
    tab: 'overview',
    range: '30d',
    compare: false,
    expanded: null,
    compareMode: 'previous',
    endDay: today,
    month: today.slice(0, 7),
    custom: { from: addDays(today, -29), to: today },
    customComparison: { from: addDays(today, -59), to: addDays(today, -30) },
    ...fromContext(context, today),
  }));
  const change = (part: Partial<InsightsState>) => setState((current) => ({ ...current, ...part }));

  // Left open over midnight, the screen goes on with the new day.
  const [lastToday, setLastToday] = useState(today);
  if (lastToday !== today) {
    setLastToday(today);
    if (state.endDay === lastToday) change({ endDay: today, month: today.slice(0, 7) });
  }

  const [adopted, setAdopted] = useState(context);
  if (adopted !== context) {
    setAdopted(context);
    change(fromContext(context, today));
  }

  const { range, endDay, month, custom, compareMode, customComparison } = state;
  const model = useMemo(
    () =>
      insightsModel(dashboard, { range, endDay, month, custom, compareMode, customComparison }, scope, today),
    [dashboard, range, endDay, month, custom, compareMode, customComparison, scope, today],
  );

  const wholeMonth = (month: string) => ({ range: 'month' as const, month, endDay: monthEndDay(month) });
  return {
    ...state,
    scope,
    dashboard,
    /** Another creator's rows must not leave under this one's name. */
    canExport: isChosen(figures),
    model,
    selectTab: (tab: Tab) => change({ tab, expanded: null, ...(tab === 'weeks' && wholeMonth(state.month)) }),
    /** Keeps the expanded module open, unlike the tab list. */
    showTab: (tab: Tab) => change({ tab }),
    selectRange: (range: PeriodRange) =>
      change(
        range === 'month'
          ? { ...wholeMonth(state.month), tab: 'weeks' }
          : // A running month ends on a day to come, where shorter periods would be mostly empty.
            { range, endDay: state.endDay < today ? state.endDay : today },
      ),
    pickMonth: (month: string) => month && change({ ...wholeMonth(month), tab: 'weeks' }),
    setEndDay: (endDay: string) => endDay && change({ endDay, month: endDay.slice(0, 7) }),
    toggleCompare: () => change({ compare: !state.compare }),
    setCompareMode: (compareMode: CompareMode) => change({ compareMode, compare: true }),
    setCustom: (bound: keyof DaySpan, day: string) =>
      day && change({ custom: { ...state.custom, [bound]: day } }),
    setCustomComparison: (part: Partial<DaySpan>) =>
      change({ customComparison: { ...state.customComparison, ...part } }),
    openWeek: ({ fullWeekEnd }: WeekRow) =>
      change({ range: '7d', endDay: fullWeekEnd, compare: true, compareMode: 'previous', tab: 'revenue' }),
    openRawData: () =>
      navigation.openAnalysis('income', { range, date: endDay, compare: state.compare, focus: 'revenue' }),
    toggleExpanded: (id: string) => change({ expanded: state.expanded === id ? null : id }),
  };
}

/** What a link to the screen asks for; whatever it names that the screen doesn't know is left alone. */
function fromContext(
  { range, date, compare, focus }: AnalysisContext,
  today: string,
): Partial<InsightsState> {
  const endDay = date || today;
  const tab = tabs.find((tab) => tab === focus);
  const known = periodRanges.find((known) => known === range);
  return {
    compare,
    ...(tab && { tab }),
    ...(known && { range: known }),
    endDay,
    month: endDay.slice(0, 7),
  };
}
