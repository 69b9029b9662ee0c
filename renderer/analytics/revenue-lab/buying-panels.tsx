/*
 * Three report panels on how customers buy: by price, by number of purchases, and by time between
 * purchases. Each takes its own part of the same report and draws it in the order given, without
 * sorting or keeping state. PricePoints and Pacing turn their figures into percentages for the
 * shared BarRow, while PurchaseDepth uses a plain numbered list.
 */
import type { ReactNode } from 'react';
import { useTexts } from '../../shell/texts/texts.tsx';
import { Empty, Panel } from '../../shell/ui/panel.tsx';
import { money, percent } from './format.ts';
import styles from './panels.module.css';
import type { ReportProps } from './parts.tsx';
import { waitLabel } from './swedish.ts';

interface BarRowProps {
  label: string;
  value: string;
  /** In percent. */
  share: number;
  detail: ReactNode;
}

/**
 * Raises the drawn width to at least 3% so that small shares stay visible. The bar is hidden from
 * screen readers, and the exact figure stands in the value, so the raised width misstates nothing
 * in the text.
 */
const BarRow = ({ label, value, share, detail }: BarRowProps) => (
  <li>
    <span className={styles.pair}>
      <b>{label}</b>
      <b>{value}</b>
    </span>
    <span className={styles.bar} aria-hidden="true">
      <i style={{ width: `${Math.max(3, share)}%` }} />
    </span>
    <small>{detail}</small>
  </li>
);

/**
 * Shows the first ten price points of the report. The rate is used twice: as rounded text and as
 * bar width, so 0.256 reads "26%" beside a bar of 25.6%. The detail gives the counts behind it,
 * such as 12/47, so that a high rate from few offers can be recognised.
 */
export function PricePoints({ report: { pricePoints } }: ReportProps) {
  const { say } = useTexts();
  return (
    <Panel
      title={say('Exact price points', 'Exakta prisnivåer')}
      subtitle={say(
        'Compare actual prices, not broad ranges',
        'Jämför verkliga priser – inte breda intervall',
      )}
    >
      <ul className={styles.bars}>
        {pricePoints.slice(0, 10).map(({ id, label, conversionRate, purchases, offers, ...point }) => (
          <BarRow
            key={id}
            label={label}
            value={percent(conversionRate)}
            share={conversionRate * 100}
            detail={`${purchases}/${offers} ${say('purchases/offers', 'köp/erbjudanden')} · ${money(point.revenuePerOfferCents)} ${say('per offer', 'per erbjudande')}`}
          />
        ))}
      </ul>
    </Panel>
  );
}

/**
 * Each step counts the customers who made at least that many purchases, so somebody with three
 * purchases belongs to steps one, two and three. The buyers of different steps therefore overlap
 * and must not be added up.
 */
export function PurchaseDepth({ report: { purchaseSteps } }: ReportProps) {
  const { say } = useTexts();
  return (
    <Panel
      title={say('Repeat purchase depth', 'Djup för återkommande köp')}
      subtitle={say(
        'Descriptive purchase history — not an exposure funnel or causal drop-off',
        'Beskrivande köphistorik – inte en exponeringsfunnel eller kausalt kundtapp',
      )}
    >
      {purchaseSteps.length === 0 && (
        <Empty>
          {say(
            'The purchase ladder appears after a successful Fansly scan.',
            'Köpstegen visas efter en lyckad Fansly-skanning.',
          )}
        </Empty>
      )}
      <ol className={styles.rows}>
        {purchaseSteps.map(({ step, buyers, reachRate, averagePriceCents, revenueCents }, index) => (
          <li key={step}>
            <span className={styles.rank}>{index + 1}</span>
            <div>
              <b>
                {say('Purchase number', 'Köp nummer')} {step}
              </b>
              <small>
                {buyers} {say('customers with at least this many purchases', 'kunder med minst så många köp')}
              </small>
              <small>
                {percent(reachRate)} · {money(averagePriceCents)} {say('average price', 'snittpris')}
              </small>
            </div>
            <strong>{money(revenueCents)}</strong>
          </li>
        ))}
      </ol>
    </Panel>
  );
}

export function Pacing({ report: { repeatTiming, verifiedMetrics } }: ReportProps) {
  const { say, language } = useTexts();
  // Buckets are measured against all verified purchases, not against the sum of the buckets, so
  // the bars need not add up to 100%. With 40 purchases, a bucket of 6 gets 15%. The floor of 1
  // keeps the division valid when the count is zero.
  const all = Math.max(1, verifiedMetrics.purchases);
  return (
    <Panel
      title={say('Pacing between sold PPVs', 'Tempo mellan sålda PPV:er')}
      subtitle={say(
        'Time between offers later purchased — not inferred response time',
        'Tid mellan utskicken som senare köptes – inte påstådd svarstid',
      )}
    >
      {repeatTiming.length === 0 && (
        <Empty>
          {say(
            'More than one purchase from the same customer is required.',
            'Fler än ett köp från samma kund krävs.',
          )}
        </Empty>
      )}
      <ul className={styles.bars}>
        {repeatTiming.map((bucket) => (
          <BarRow
            key={bucket.id}
            label={waitLabel(bucket, language)}
            value={String(bucket.purchases)}
            share={(bucket.purchases / all) * 100}
            detail={`${money(bucket.revenueCents)} ${say('revenue', 'intäkt')}`}
          />
        ))}
      </ul>
    </Panel>
  );
}
