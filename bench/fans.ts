import type { Bench } from './core.ts';
import { type Result, compare } from './measure.ts';
import type { BenchService } from './service.ts';

/** Both agencies have these fans, whose creators follow from their ids. */
const knownFans = 1000;
const creators = 50;

/** Finding a fan, opening the inbox and taking in a chat must cost the same however many fans and messages there are. */
export async function benchFans({ big, small }: Bench): Promise<Result[]> {
  const services = [big.service, small.service];
  for (const service of services) {
    await service.post('/api/fans/identify', {
      creatorId: 1,
      platformFanId: '200000bluebird',
      displayName: 'Bluebird',
    });
  }
  const find = async (service: BenchService, text: string) => {
    if (!(await service.get(`/api/fans?q=${text}`)).includes('Bluebird'))
      throw new Error(`No fan for ${text}`);
  };
  let imports = 0;
  const importChat = async (service: BenchService) => {
    const fanId = ((imports++ * 7919) % knownFans) + 1;
    const messages = Array.from({ length: 20 }, (_, index) => ({
      body: `Message ${index} of a benchmark`,
      direction: index % 2 ? 'outbound' : 'inbound',
      sourceHash: `benchmark:${process.pid}:${imports}:${index}`,
    }));
    const fan = { platformFanId: `${200_000_000 + fanId}`, handle: `@fan${fanId}` };
    const answer = await service.post('/api/messages/bulk', {
      creatorId: (fanId % creators) + 1,
      fan,
      messages,
    });
    if (!answer.includes('"inserted":20')) throw new Error(`The messages were not stored: ${answer}`);
  };

  const cases: [string, (service: BenchService) => Promise<unknown>][] = [
    ['a fan found by name', (service) => find(service, 'uebir')],
    ['a fan found by account id', (service) => find(service, '200000bluebird')],
    ['a page of the inbox', (service) => service.get('/api/inbox')],
    ['20 messages taken in', importChat],
  ];
  const results: Result[] = [];
  for (const [name, ask] of cases) {
    results.push(
      await compare(
        `${name}: big agency ÷ small agency`,
        { atMost: 1.5 },
        () => ask(big.service),
        () => ask(small.service),
      ),
    );
  }
  return results;
}
