import { formatCents } from '../../shell/format.ts';
import { useTexts } from '../../shell/texts/texts.tsx';
import { Change } from '../parts/change.tsx';
import { Panel } from '../../shell/ui/panel.tsx';
import styles from './day-cards.module.css';
import type { dayFigures } from './day-figures.ts';

export type DayFigures = ReturnType<typeof dayFigures>;

/** From here on the day is going as hoped. */
const onTrack = 65;

export function RevenueCard({ figures }: { figures: DayFigures }) {
  const { say } = useTexts();
  const { isSynced, row, change, progress, forecastCents } = figures;
  const status = !isSynced
    ? say('Awaiting sync', 'Väntar på synk')
    : progress >= onTrack
      ? say('On track', 'På rätt väg')
      : say('Building pace', 'Bygger fart');
  return (
    <Panel
      title={say("Today's revenue", 'Dagens intäkter')}
      actions={
        <span
          className={styles.status}
          data-tone={isSynced ? (progress >= onTrack ? 'good' : 'warn') : undefined}
        >
          {status}
        </span>
      }
    >
      <div>
        <strong className={styles.amount}>{formatCents(row.amount_cents)}</strong>
        <p className={styles.note}>
          {isSynced ? (
            <Change change={change} none={say('First comparable day', 'Första jämförbara dagen')}>
              {say('vs yesterday', 'mot igår')}
            </Change>
          ) : (
            say('No sync for the selected date yet', 'Ingen synk för valt datum ännu')
          )}
        </p>
      </div>
      <div className={styles.progress}>
        <p>
          <span>{say("Today's progress", 'Dagens framsteg')}</span>
          <span>
            {progress}% {say('of forecast', 'av prognosen')}
          </span>
        </p>
        <div className={styles.bar} aria-hidden="true">
          <i style={{ width: `${progress}%` }} />
        </div>
        <p>
          <span>{say('Expected today', 'Förväntat idag')}</span>
          <span>{formatCents(forecastCents)}</span>
        </p>
      </div>
    </Panel>
  );
}

export function ForecastCard({ figures, averageCents }: { figures: DayFigures; averageCents: number }) {
  const { say } = useTexts();
  const { row, progress, forecastCents } = figures;
  return (
    <Panel title={say("Today's forecast", 'Dagens prognos')}>
      <div className={styles.forecast}>
        <div className={styles.ring} style={{ '--turn': `${progress * 3.6}deg` } as React.CSSProperties}>
          <strong>{progress}%</strong>
          <small>{say('of forecast', 'av prognosen')}</small>
        </div>
        <dl className={styles.figures}>
          <dt>{say('Actual', 'Utfall')}</dt>
          <dd>{formatCents(row.amount_cents)}</dd>
          <dt>{say('Forecast', 'Prognos')}</dt>
          <dd>{formatCents(forecastCents)}</dd>
          <dt>{say('Daily avg · all time', 'Dagssnitt · hela perioden')}</dt>
          <dd>{formatCents(averageCents)}</dd>
        </dl>
      </div>
    </Panel>
  );
}
