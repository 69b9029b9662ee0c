import { useMemo, useState } from 'react';
import { useStore } from 'zustand';
import { useTexts } from '../../shell/texts/texts.tsx';
import { useAppWindow, useToday } from '../../shell/window-context.tsx';
import type { AnalyticsProps } from '../data/use-dashboard.ts';
import { AnalyticsPage } from '../parts/analytics-page.tsx';
import { CreatorScopeChips } from '../parts/scope-chips.tsx';
import { CategoryCards } from './category-cards.tsx';
import { ChartPanel } from './chart-panel.tsx';
import styles from './command-center.module.css';
import { ForecastCard, RevenueCard } from './day-cards.tsx';
import { allTimeDailyAverage, chartPoints, dayFigures, dayRows, type Range } from './day-figures.ts';
import { RevenueGoalCard } from './goal-card.tsx';
import { OverviewActions, useGreeting } from './head.tsx';
import { Highlights } from './highlights.tsx';
import { LiveFeed, Opportunities } from './people.tsx';
import { QuickCards } from './quick-cards.tsx';
import { useSelectedDay } from './use-selected-day.ts';

/** The app's home: one day's revenue, what it is made of, and where to go from there. */
export default function CommandCenterDashboard({ data, pulse }: AnalyticsProps) {
  const { language, say } = useTexts();
  const { navigation } = useAppWindow();
  const { dashboard, scope } = useStore(data.state);
  const [range, setRange] = useState<Range>('7d');
  const [compare, setCompare] = useState(false);
  const today = useToday();
  const [day, setDay] = useSelectedDay();

  const { allTimeDailyRevenue, dailyRevenue } = dashboard;
  const days = useMemo(
    () => dayRows({ allTimeDailyRevenue, dailyRevenue }),
    [allTimeDailyRevenue, dailyRevenue],
  );
  const average = useMemo(() => allTimeDailyAverage(days), [days]);
  const points = useMemo(() => chartPoints(days, day, range, language), [days, day, range, language]);
  const figures = dayFigures(days, day, points);
  const openAnalysis = (view: 'analytics' | 'income', focus: string) =>
    navigation.openAnalysis(view, {
      range,
      compare,
      date: day === today ? '' : day,
      creatorId: scope,
      focus,
    });

  return (
    <AnalyticsPage
      data={data}
      pulse={pulse}
      eyebrow={say("TODAY'S COMMAND CENTER", 'DAGENS KOMMANDOCENTER')}
      title={useGreeting()}
      subtitle={say(
        'Here is what matters most for your creator operation today.',
        'Här är det viktigaste för din kreatörsverksamhet idag.',
      )}
      actions={<OverviewActions data={data} scope={scope} day={day} onDay={setDay} />}
      toolbar={<CreatorScopeChips scope={scope} compact />}
    >
      <div className={styles.top}>
        <RevenueCard figures={figures} />
        <ForecastCard figures={figures} averageCents={average} />
        <RevenueGoalCard
          goal={dashboard.revenueGoal}
          scope={scope}
          onChange={(revenueGoal) => data.setDashboard((held) => ({ ...held, revenueGoal }))}
        />
      </div>
      <CategoryCards figures={figures} points={points} />
      <QuickCards dashboard={dashboard} onOpen={openAnalysis} />
      <div className={styles.middle}>
        <div className={styles.column}>
          <ChartPanel
            points={points}
            range={range}
            compare={compare}
            onRange={setRange}
            onCompare={setCompare}
            onOpen={() => openAnalysis('income', 'revenue')}
          />
          <Highlights dashboard={dashboard} figures={figures} day={day} onOpen={openAnalysis} />
        </div>
        <div className={styles.column}>
          <Opportunities dashboard={dashboard} />
          <LiveFeed dashboard={dashboard} onOpen={() => openAnalysis('analytics', 'feed')} />
        </div>
      </div>
    </AnalyticsPage>
  );
}
