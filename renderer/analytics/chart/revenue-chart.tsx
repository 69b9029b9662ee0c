import type { KeyboardEvent, ReactNode } from 'react';
import { Area, AreaChart, CartesianGrid, Tooltip, XAxis, YAxis } from 'recharts';
import styles from './revenue-chart.module.css';

/** One place on the time axis. Amounts are dollars, as the axis shows them. */
export interface ChartPoint {
  tick: string;
  amount: number;
  previous: number;
}

export interface RevenueChartProps<Point extends ChartPoint> {
  points: readonly Point[];
  /** Draws the earlier amounts beside the current ones. */
  compare: boolean;
  height: number;
  /** The axis' top in dollars; without one it follows the amounts. */
  top?: number;
  /** What the chart is, or what pressing it does. */
  label: string;
  /** The chart in words, for those who can't see it. */
  summary: string;
  /** The details of one point, for the pointer and the arrow keys. */
  details: (point: Point) => ReactNode;
  onOpen?: () => void;
}

// A screen may bring colours of its own.
const current = 'var(--chart-current, var(--accent))';
const earlier = 'var(--chart-previous, var(--text-faint))';
const tick = { fill: 'var(--text-soft)', fontSize: 11 };

/** Four or so round amounts up to the top. */
function evenTicks(top: number): number[] {
  const magnitude = 10 ** Math.floor(Math.log10(top / 4));
  const step = [1, 2, 2.5, 5, 10].map((factor) => factor * magnitude).find((step) => top / step <= 6)!;
  return Array.from({ length: Math.floor(top / step) + 1 }, (_, index) => index * step);
}

/**
 * Revenue over time. The arrow keys walk from point to point as the pointer does, and each point's details are also
 * read aloud.
 */
export default function RevenueChart<Point extends ChartPoint>(props: RevenueChartProps<Point>) {
  const { points, compare, height, top, label, summary, details, onOpen } = props;
  const press = (event: KeyboardEvent) => {
    if (event.key !== 'Enter' && event.key !== ' ') return;
    event.preventDefault();
    onOpen?.();
  };
  return (
    <div className={styles.chart} data-opens={Boolean(onOpen)} onClick={onOpen} onKeyDown={press}>
      <p className={styles.summary}>{summary}</p>
      <AreaChart
        responsive
        style={{ width: '100%', height }}
        data={points}
        margin={{ top: 8, right: 8, bottom: 0, left: 0 }}
        role={onOpen ? 'button' : 'application'}
        aria-label={label}
      >
        <defs>
          <linearGradient id="current-revenue" x1="0" y1="0" x2="0" y2="1">
            <stop offset="0%" stopColor={current} stopOpacity={0.28} />
            <stop offset="100%" stopColor={current} stopOpacity={0.03} />
          </linearGradient>
        </defs>
        <CartesianGrid vertical={false} stroke="var(--line)" />
        <XAxis dataKey="tick" tick={tick} tickLine={false} axisLine={false} minTickGap={20} />
        <YAxis
          width="auto"
          tick={tick}
          tickLine={false}
          axisLine={false}
          domain={[0, top ?? 'auto']}
          ticks={top ? evenTicks(top) : undefined}
          tickFormatter={(dollars: number) => `$${dollars.toLocaleString('en-US')}`}
        />
        <Tooltip
          isAnimationActive={false}
          cursor={{ stroke: 'var(--line-strong)' }}
          content={({ active, payload }) => {
            const point = payload[0]?.payload as Point | undefined;
            if (!active || !point) return null;
            return (
              <div className={styles.details} role="status">
                {details(point)}
              </div>
            );
          }}
        />
        {compare && (
          <Area
            dataKey="previous"
            type="monotone"
            isAnimationActive={false}
            stroke={earlier}
            strokeDasharray="5 4"
            strokeWidth={1.5}
            fill={earlier}
            fillOpacity={0.06}
            activeDot={false}
          />
        )}
        <Area
          dataKey="amount"
          type="monotone"
          isAnimationActive={false}
          stroke={current}
          strokeWidth={2}
          fill="url(#current-revenue)"
          dot={points.length === 1}
          activeDot={{ r: 5, stroke: 'var(--surface)', strokeWidth: 2 }}
        />
      </AreaChart>
    </div>
  );
}
