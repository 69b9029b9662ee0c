/*
 * Draws the controls above the insights: tabs, creator, period, comparison and export, closed by a
 * line that states the scope in words. Tab and period choices go to the methods of `insights`,
 * whose state comes back as the values of the fields. The creator is chosen through `navigation`
 * instead, and the current one is read from `scope`. Export takes the period's rows from the model
 * on screen and is disabled while `canExport` is false.
 */
import { Button } from '@mantine/core';
import { formatDayLabel } from '../../shell/calendar.ts';
import { useTexts } from '../../shell/texts/texts.tsx';
import { isOwner } from '../../shell/state/session.ts';
import { TabBar } from '../../shell/ui/tab-bar.tsx';
import { useAppWindow, useAuth, useCreators } from '../../shell/window-context.tsx';
import { downloadCsv } from '../download.ts';
import { IconDownload } from '../../shell/ui/icons.ts';
import { DateField, Select } from '../../shell/ui/fields.tsx';
import { creatorScopeName } from '../parts/scope-name.ts';
import { insightsCsv } from './export.ts';
import type { PeriodRange, Tab } from './period.ts';
import { insightsTexts as texts } from './texts.ts';
import styles from './toolbar.module.css';
import type { Insights } from './use-insights.ts';

/**
 * The order here is the order on screen. The type accepts a list that lacks a tab, so a tab added
 * to `Tab` gets no button until it is added here as well. English comes before Swedish because the
 * names are spread into `say` in that order.
 */
const tabNames: readonly [Tab, english: string, swedish: string][] = [
  ['overview', 'Overview', 'Översikt'],
  ['weeks', 'Week by week', 'Vecka för vecka'],
  ['revenue', 'Revenue', 'Intäkter'],
  ['fans', 'Fans', 'Följare'],
  ['content', 'Content', 'Innehåll'],
  ['ai', 'AI insights', 'AI-insikter'],
];

export function InsightsToolbarAndTabs({ insights }: { insights: Insights }) {
  const { say, t } = useTexts();
  const { navigation } = useAppWindow();
  const { agency } = useAuth();
  const { working } = useCreators();
  // Some fields change more than they show. Picking a month also selects the 'month' range, moves
  // the end day to the last of that month and opens the weeks tab, and a new end day takes `month`
  // along with it. The end day is hidden for the 'month' range, as it then follows from the month.
  const { tab, range, month, endDay, custom, compare, scope } = insights;
  // Ids become strings so that they can stand beside 'all' as options. `||` also passes over empty
  // names, which `??` would keep: an empty display name with the handle 'demo' gives 'demo', and
  // with neither the option reads '?'.
  const creators = working.map(
    ({ id, display_name, handle }) => [String(id), display_name || handle || '?'] as const,
  );
  // Only owners are offered 'all', ahead of the creators. The second row of dates appears for the
  // 'custom' range; each field names the bound it sets, so the other one is kept, and a cleared
  // field changes nothing.
  return (
    <div className={styles.toolbar}>
      <TabBar role="navigation" label={say('Insights', 'Modellanalys')}>
        {tabNames.map(([id, ...name]) => (
          <button
            key={id}
            type="button"
            aria-current={tab === id ? 'page' : undefined}
            onClick={() => insights.selectTab(id)}
          >
            {say(...name)}
          </button>
        ))}
      </TabBar>
      <div className={styles.filters}>
        <Select
          label={say('Select creator for analytics', 'Välj modell för analys')}
          hideLabel
          value={scope}
          options={isOwner(agency) ? [['all', t('allCreators')], ...creators] : creators}
          onChange={(id) => navigation.selectCreator(id)}
        />
        <Select<PeriodRange>
          label={say('Select analytics period', 'Välj analysperiod')}
          hideLabel
          value={range}
          options={[
            ['today', say('Today', 'Idag')],
            ['7d', say('7 days', '7 dagar')],
            ['30d', say('30 days', '30 dagar')],
            ['month', say('Month', 'Månad')],
            ['custom', say('Custom', 'Valfritt')],
          ]}
          onChange={insights.selectRange}
        />
        <DateField
          type="month"
          label={say(...texts.selectedMonth)}
          hideLabel
          value={month}
          onChange={insights.pickMonth}
        />
        {range !== 'month' && (
          <DateField label={say(...texts.endDate)} hideLabel value={endDay} onChange={insights.setEndDay} />
        )}
        <Button
          size="xs"
          variant={compare ? 'light' : 'default'}
          aria-pressed={compare}
          onClick={insights.toggleCompare}
        >
          {say('Compare', 'Jämför')}
        </Button>
        <Button
          size="xs"
          variant="default"
          disabled={!insights.canExport}
          leftSection={<IconDownload size={14} aria-hidden="true" />}
          onClick={() =>
            // Without the mark some spreadsheets garble every letter beyond A to Z.
            downloadCsv(
              `\uFEFF${insightsCsv(insights.model.periodRows, say, navigator.language)}`,
              `dovra-insights-${endDay}.csv`,
            )
          }
        >
          {say('Export', 'Exportera')}
        </Button>
      </div>
      {range === 'custom' && (
        <div className={styles.filters}>
          <DateField
            label={say(...texts.from)}
            value={custom.from}
            onChange={(from) => insights.setCustom('from', from)}
          />
          <DateField
            label={say(...texts.to)}
            value={custom.to}
            onChange={(to) => insights.setCustom('to', to)}
          />
        </div>
      )}
      <ScopeLine insights={insights} />
    </div>
  );
}

/**
 * Names the creator and one point in time: the month for the 'month' range, otherwise the end day.
 * For '7d' ending on the 30th it says the 30th, while the length is read from the period field
 * above.
 */
function ScopeLine({ insights: { scope, range, month, endDay } }: { insights: Insights }) {
  const { say, t, language } = useTexts();
  const { working } = useCreators();
  return (
    <p className={styles.scope}>
      <b>{creatorScopeName(working, scope, t, 'allCreators')}</b>{' '}
      {range === 'month'
        ? `${say(...texts.selectedMonth)}: ${monthName(month, language)}`
        : `${say(...texts.endDate)}: ${formatDayLabel(endDay, language)}`}
    </p>
  );
}

/** "June 2025" */
export const monthName = (month: string, language: 'en' | 'sv') =>
  formatDayLabel(`${month}-01`, language, { month: 'long', year: 'numeric' });
