/*
 * Builds the fans, content and AI tabs from the modules and widgets that the overview tab uses
 * too. Each tab passes `insights` on to its modules for the expand button and gives the widgets
 * their rows from `model` or `dashboard`. The lists that take `expanded` get it as a constant
 * here, so a module's button changes the card and not the length of the list in it.
 */
import { useTexts } from '../../shell/texts/texts.tsx';
import { IconChartAreaLine, IconClock, IconDiamond } from '../../shell/ui/icons.ts';
import { Panel } from '../../shell/ui/panel.tsx';
import { Grid, InsightsModule, Tiles } from './module.tsx';
import styles from './people-tabs.module.css';
import { insightsTexts as texts } from './texts.ts';
import type { Insights } from './use-insights.ts';
import {
  InsightsMediaSalesList,
  InsightsRecommendation,
  InsightsSourceList,
  InsightsTimeBars,
  InsightsTopFanList,
  InsightsWhaleList,
} from './widgets.tsx';

/**
 * The ids differ from those of the overview tab, 'fans-top' against 'top-fans', so that the same
 * list can be expanded in one tab and not in the other. This matters because `showTab` keeps the
 * expanded id when the tab changes.
 */
export function InsightsFansTab({ insights }: { insights: Insights }) {
  const { say } = useTexts();
  const { dashboard, model } = insights;
  // One text shared by the six tiles below. They pass no value, so `Tiles` shows a dash for each,
  // and the mark beside the label explains it.
  const help = say(
    'Shown only when the full fan population and correct denominator are available.',
    'Visas bara när hela fanpopulationen och rätt nämnare finns.',
  );
  return (
    <Grid>
      <InsightsModule insights={insights} id="fans-top" title={say('Top fans', 'Toppkunder')} width="wide">
        <InsightsTopFanList fans={dashboard.topFans} expanded />
      </InsightsModule>
      <InsightsModule
        insights={insights}
        id="fans-whales"
        title={say(...texts.whales)}
        help={say(
          'A whale has spent at least $100 in synced events.',
          'En storkund har spenderat minst $100 i synkade händelser.',
        )}
      >
        <InsightsWhaleList whales={model.whales} />
      </InsightsModule>
      <Tiles
        tiles={[
          { label: say('Lifetime value', 'Livstidsvärde'), help },
          { label: say('Average spend', 'Snittköp'), help },
          { label: say('Returning', 'Återkommande'), help },
          { label: say('New fans', 'Nya följare'), help },
          { label: say('Inactive', 'Inaktiva'), help },
          { label: say('Retention', 'Kundbehållning'), help },
        ]}
      />
      <InsightsModule
        insights={insights}
        id="fan-actions"
        title={say('Recommended action', 'Rekommenderad åtgärd')}
        width="full"
      >
        <InsightsRecommendation model={model} />
      </InsightsModule>
    </Grid>
  );
}

/**
 * The media list is built from the dashboard's recent events, whereas the revenue list and the
 * time bars come from the period's model.
 */
export function InsightsContentTab({ insights }: { insights: Insights }) {
  const { say } = useTexts();
  const { dashboard, model } = insights;
  // Only these two sources are kept, and the total passed with them is their own sum instead of
  // `mixTotal`. Amounts of 3,000 and 1,000 give 4,000, even where other sources bring the mix to
  // 10,000. The sum starts from 0, so a period with neither source gives 0, where `reduce` without
  // a start value would throw on the empty list.
  const content = model.sources.filter(({ key }) => key === 'media' || key === 'locked_text');
  return (
    <Grid>
      <InsightsModule insights={insights} id="content-media" title={say('Top PPV', 'Topp-PPV')} width="wide">
        <InsightsMediaSalesList events={dashboard.recentEvents} expanded />
      </InsightsModule>
      <InsightsModule
        insights={insights}
        id="content-revenue"
        title={say('Revenue per media', 'Intäkt per media')}
      >
        <InsightsSourceList sources={content} total={content.reduce((sum, { amount }) => sum + amount, 0)} />
      </InsightsModule>
      <InsightsModule
        insights={insights}
        id="content-time"
        title={say('Best posting times', 'Bästa postningstider')}
        width="full"
      >
        <InsightsTimeBars days={model.days} expanded />
      </InsightsModule>
      <Tiles
        tiles={[
          { label: say('Views', 'Visningar') },
          { label: say('Watch time', 'Tittartid') },
          { label: say('Purchases', 'Köp') },
          { label: say('Conversion', 'Konvertering') },
        ]}
      />
    </Grid>
  );
}

/**
 * One recommendation across the whole row, with three short findings under it. The findings are
 * plain panels without an id, so they can't be expanded and play no part in the `expanded` state.
 */
export function InsightsAiTab({ insights }: { insights: Insights }) {
  const { say } = useTexts();
  const { whales } = insights.model;
  // Built anew on each render, because the texts depend on the language and on the number of
  // whales. With no whales the second finding falls back to the shared text for missing data.
  // Titles serve as React keys and must differ. `Icon` has a capital letter because JSX would take
  // a lowercase name for an HTML tag.
  const findings = [
    {
      Icon: IconChartAreaLine,
      title: say('Forecast', 'Prognos'),
      text: say('Insufficient data for a verified forecast.', 'Otillräcklig data för en verifierad prognos.'),
    },
    {
      Icon: IconDiamond,
      title: say(...texts.whales),
      text: whales.length
        ? say(
            `${whales.length} whales are identified. Prioritize the most recently active first.`,
            `${whales.length} storkunder är identifierade. Prioritera den senaste aktiva först.`,
          )
        : say(...texts.noData),
    },
    {
      Icon: IconClock,
      title: say(...texts.bestTime),
      text: say(
        'Open the time module to see which synced days currently carry the most revenue.',
        'Öppna tidsmodulen för att se vilka synkade dagar som just nu bär mest intäkt.',
      ),
    },
  ];
  return (
    <Grid>
      <InsightsModule
        insights={insights}
        id="ai-main"
        title={say('Next best move', 'Nästa bästa drag')}
        width="full"
      >
        <InsightsRecommendation model={insights.model} detailed />
      </InsightsModule>
      {findings.map(({ Icon, title, text }) => (
        <Panel key={title} className={styles.finding}>
          <Icon size={20} stroke={1.6} aria-hidden="true" />
          <h2>{title}</h2>
          <p>{text}</p>
        </Panel>
      ))}
    </Grid>
  );
}
