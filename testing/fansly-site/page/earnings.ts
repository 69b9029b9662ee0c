/** The income page: both statistics are fetched at once, and the months are listed with their kinds of income. */
import type { Earning } from '../records.ts';
import { api } from './api.ts';
import { dollars, h } from './dom.ts';
import { type View, site } from './site.ts';

/**
 * Two types share the label Media and are added up under it. Types that are not listed get no
 * line.
 */
const labels: Record<number, string> = {
  15001: 'Subscriptions',
  2110: 'Media',
  2116: 'Media',
  7101: 'Tips',
  7001: 'Live',
};

interface Month {
  year: number;
  month: number;
  totalNet: number;
}

export function earnings(): View {
  const list = h('div');
  const load = async () => {
    const before = Date.now();
    // Both answers are needed before anything is drawn; if either request fails, the list stays as
    // it was.
    const [months, rows] = await Promise.all([
      api<Month[]>('/account/wallets/earnings/monthlystats'),
      api<Earning[]>(`/account/wallets/earnings/stats?before=${before}&after=0&limit=1000&offset=0`),
    ]);
    list.replaceChildren(...months.flatMap((month) => statement(month, rows)));
  };
  void load().catch(() => undefined);
  const element = h(
    'section',
    { style: { padding: '24px', height: '100%', overflow: 'auto', boxSizing: 'border-box' } },
    ...site.state.look.earningsNews.map((line) => h('p', {}, line)),
    h('h2', {}, 'Statements'),
    list,
  );
  return { element };
}

function statement({ year, month, totalNet }: Month, rows: Earning[]): HTMLElement[] {
  // `month` counts from 1 but `Date` from 0, so 3 becomes 2, which is March.
  const name = new Date(year, month - 1).toLocaleString('en-US', { month: 'long' });
  const sums = new Map<string, number>();
  for (const { timestamp, type, totalNet: net } of rows) {
    const date = new Date(timestamp);
    const label = labels[type];
    // Months are cut in UTC: income at 00:30 UTC on 1 April counts for April, even where the local
    // date is still 31 March.
    if (!label || date.getUTCFullYear() !== year || date.getUTCMonth() !== month - 1) continue;
    sums.set(label, (sums.get(label) ?? 0) + net);
  }
  // Amounts are in thousandths of a dollar: 12340 becomes 1234 cents, or $12.34.
  const line = (label: string, units: number) => [h('div', {}, label), h('div', {}, dollars(units / 10))];
  // The total is the month's own figure, not the sum of the lines under it.
  return [
    h('h3', {}, `${name} ${year}`),
    ...line('Total', totalNet),
    ...[...sums].flatMap(([label, units]) => line(label, units)),
  ];
}
