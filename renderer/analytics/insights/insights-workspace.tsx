/*
 * Frames the insights screen and shows the tab that is chosen. useInsights is called once here and
 * its result goes to both the toolbar and the tab's content, so a choice made in one is seen by
 * the other.
 */
import type { ComponentType } from 'react';
import { useTexts } from '../../shell/texts/texts.tsx';
import type { AnalyticsProps } from '../data/use-dashboard.ts';
import { AnalyticsPage } from '../parts/analytics-page.tsx';
import { InsightsOverviewTab } from './overview-tab.tsx';
import { InsightsAiTab, InsightsContentTab, InsightsFansTab } from './people-tabs.tsx';
import type { Tab } from './period.ts';
import { InsightsRevenueTab } from './revenue-tab.tsx';
import { InsightsToolbarAndTabs } from './toolbar.tsx';
import { type Insights, useInsights } from './use-insights.ts';
import { InsightsWeeksTab } from './weeks-tab.tsx';

/**
 * Typed by Tab, so a new tab without a component here fails the type check.
 */
const contents: Record<Tab, ComponentType<{ insights: Insights }>> = {
  overview: InsightsOverviewTab,
  weeks: InsightsWeeksTab,
  revenue: InsightsRevenueTab,
  fans: InsightsFansTab,
  content: InsightsContentTab,
  ai: InsightsAiTab,
};

/** Why revenue moves: a period, what it is made of, and another to compare it with. */
export default function InsightsWorkspace({ data, pulse }: AnalyticsProps) {
  const { say } = useTexts();
  const insights = useInsights(data);
  // The capital letter matters: JSX would take a lower-case name for an HTML element. Changing
  // tabs mounts another component, and state held inside the former one is lost.
  const Content = contents[insights.tab];
  return (
    <AnalyticsPage
      data={data}
      pulse={pulse}
      title={say('Insights', 'Modellanalys')}
      subtitle={say(
        'Understand why revenue moves and what your team should do next.',
        'Förstå varför intäkten rör sig och vad teamet bör göra härnäst.',
      )}
      toolbar={<InsightsToolbarAndTabs insights={insights} />}
    >
      <Content insights={insights} />
    </AnalyticsPage>
  );
}
