import Database from 'better-sqlite3';
import { agencyId } from './agency.ts';
import type { Bench } from './core.ts';
import { type Result, compare, median } from './measure.ts';

const report = '/api/revenue-lab?days=90';

/** The figures that owners look at all day, and the report that reads every sale of a period. */
export async function benchAnalytics({ big, small }: Bench): Promise<Result[]> {
  const overview = await compare(
    'the overview’s figures: big agency ÷ small agency',
    { atMost: 1.5 },
    () => big.service.get('/api/dashboard'),
    () => small.service.get('/api/dashboard'),
    // The medians of fewer rounds differ by half from run to run.
    { rounds: 200 },
  );
  const db = new Database(big.path, { readonly: true });
  const raw = reportStatements.map((sql) => db.prepare(sql));
  const since = new Date(Date.now() - 90 * 86_400_000).toISOString();
  const whole = await compare(
    'a quarter’s Revenue Lab report: over HTTP ÷ its bare statements',
    { atMost: 3 },
    () => big.service.get(report),
    () => raw.forEach((statement) => statement.all({ agencyId, since })),
    { rounds: 5, warmUp: 1 },
  );
  db.close();
  return [overview, whole, await benchBystander(big)];
}

const reportStatements = [
  `SELECT o.*, c.display_name AS creator, f.display_name AS fan
   FROM ppv_offers o JOIN creators c ON c.id = o.creator_id LEFT JOIN fans f ON f.id = o.fan_id
   WHERE o.agency_id = @agencyId AND o.sent_at >= @since ORDER BY o.sent_at DESC`,
  `SELECT m.* FROM ppv_offers o JOIN ppv_offer_media m ON m.offer_id = o.id
   WHERE o.agency_id = @agencyId AND o.sent_at >= @since`,
  `SELECT s.*, c.display_name AS creator, f.display_name AS fan, r.raw_payload
   FROM creators c JOIN media_sales s ON s.creator_id = c.id LEFT JOIN fans f ON f.id = s.fan_id
   LEFT JOIN revenue_events r ON r.source_hash = s.source_hash
   WHERE c.agency_id = @agencyId AND s.sold_at >= @since`,
  `SELECT COUNT(*) FROM creators c JOIN events e ON e.creator_id = c.id
   WHERE c.agency_id = @agencyId AND e.created_at >= @since AND e.type = 'purchase'`,
];

/** How long another request waits at worst while the report is made. */
async function benchBystander({ service }: Bench['big']): Promise<Result> {
  const waits: number[] = [];
  const times: number[] = [];
  for (let round = 0; round < 5; round++) {
    const start = performance.now();
    let isDone = false;
    const running = service.get(report).then(() => (isDone = true));
    let longest = 0;
    while (!isDone) {
      const asked = performance.now();
      // Without a session, so that it has a connection of its own.
      await fetch(`${service.address}/api/health`);
      longest = Math.max(longest, performance.now() - asked);
    }
    await running;
    waits.push(longest);
    times.push(performance.now() - start);
  }
  const [wait, time] = [median(waits), median(times)];
  return {
    name: 'the longest wait of another request meanwhile ÷ the report’s time',
    ratio: wait / time,
    limit: { atMost: 0.15 },
    details: `${wait.toFixed(0)} ms of ${time.toFixed(0)} ms`,
  };
}
