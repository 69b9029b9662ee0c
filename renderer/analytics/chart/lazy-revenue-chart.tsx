import { lazy, Suspense } from 'react';
import type { ChartPoint, RevenueChartProps } from './revenue-chart.tsx';

const RevenueChart = lazy(() => import('./revenue-chart.tsx'));

/** The chart, whose library is loaded when the first one shows. Its place is kept free meanwhile. */
export function LazyRevenueChart<Point extends ChartPoint>(props: RevenueChartProps<Point>) {
  return (
    <Suspense fallback={<div style={{ height: props.height }} aria-busy="true" />}>
      <RevenueChart {...(props as unknown as RevenueChartProps<ChartPoint>)} />
    </Suspense>
  );
}
