/*
 * Books ten purchases at a time over HTTP with a big and with a small agency and compares the two,
 * once for each kind of sale. One counter runs through both agencies and both kinds, and the
 * source hashes contain it, so none repeats within a process.
 */
import type { Bench } from './core.ts';
import { type Result, compare } from './measure.ts';
import { type BenchService, internalToken } from './service.ts';

/** Both agencies have these fans, whose creators follow from their ids. */
const knownFans = 1000;
const creators = 50;

/** Taking in a sale must cost the same however much has been sold before. */
export async function benchPurchases({ big, small }: Bench): Promise<Result[]> {
  let sales = 0;
  const sell = async (service: BenchService, kind: 'live' | 'verified') => {
    for (let count = 0; count < 10; count++) {
      // 7919 shares no factor with 1000, so a thousand counts in a row reach each fan once. Count
      // 0 gives fan 1 and creator 2, count 1 gives fan 920 and creator 21.
      const fanId = ((sales++ * 7919) % knownFans) + 1;
      const answer = await service.post(
        '/api/internal/purchase',
        {
          creatorId: (fanId % creators) + 1,
          type: 'purchase',
          amountCents: 100 + (sales % 9000),
          sourceHash: `${kind === 'live' ? 'fansly' : 'fansly-ppv'}:benchmark:${process.pid}:${sales}`,
          createdAt: new Date().toISOString(),
          fanslyMediaId: `media-${sales}`,
          fan: { platformFanId: `handle:fan${fanId}`, handle: `fan${fanId}` },
        },
        { 'x-dovra-internal-token': internalToken },
      );
      // A sale that was not inserted would falsify the timing, so it ends the benchmark.
      if (!answer.includes('"inserted":true'))
        throw new Error(`The purchase was not booked: ${answer.slice(0, 200)}`);
    }
  };
  const results: Result[] = [];
  for (const kind of ['live', 'verified'] as const) {
    results.push(
      await compare(
        `10 ${kind} purchases: big agency ÷ small agency`,
        { atMost: 1.5 },
        () => sell(big.service, kind),
        () => sell(small.service, kind),
      ),
    );
  }
  return results;
}
