import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { Bench } from './core.ts';
import { type Result, compare } from './measure.ts';
import { type BenchService, internalToken } from './service.ts';

const creatorId = 1;

/** A model that answers at once, so that the agent's own time is measured. */
export async function startAgentModel() {
  const server = createServer((request, response) => {
    request.resume().on('end', () => {
      response.setHeader('content-type', 'application/json');
      response.end('{"draft":{"body":"missed you today","action":"reply","confidence":0.95}}');
    });
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const { port } = server.address() as AddressInfo;
  return {
    env: {
      DOVRA_SUPPORT_API_URL: `http://127.0.0.1:${port}/support/chat`,
      DOVRA_AGENT_PILOT_HANDLE: `creator${creatorId}`,
    },
    async stop() {
      server.closeAllConnections();
      await new Promise((resolve) => server.close(resolve));
    },
  };
}

const rounds = 30;
const warmUp = 5;

/** The agent passes every half minute, however many chats there have ever been. */
export async function benchAgent({ big, small }: Bench): Promise<Result[]> {
  // Each pass finds four of these chats, which also give both creators as much of a voice to write in.
  for (const { service } of [big, small]) await writeChats(service, 4 * (rounds + warmUp));
  const pass = async (service: BenchService) => {
    const answer = await service.post('/api/agent/cycle', { creatorId });
    if (!answer.includes('"generated":4')) throw new Error(`Not four drafts: ${answer}`);
  };
  const show = (service: BenchService) => service.get(`/api/agent?creatorId=${creatorId}`);
  return [
    await compare(
      "a pass of the agent with four drafts, without the model's time: big agency ÷ small agency",
      { atMost: 1.5 },
      () => pass(big.service),
      () => pass(small.service),
      { rounds, warmUp },
    ),
    await compare(
      "the agent's queue: big agency ÷ small agency",
      { atMost: 1.5 },
      () => show(big.service),
      () => show(small.service),
    ),
  ];
}

async function writeChats(service: BenchService, count: number): Promise<void> {
  const firstId = 900_000_000 + (Date.now() % 90_000_000);
  const conversations = Array.from({ length: count }, (_, chat) => ({
    groupId: `${firstId + chat}`,
    fan: { platformFanId: `${firstId + chat}`, handle: `fan${firstId + chat}` },
    messages: Array.from({ length: 9 }, (_, index) => ({
      direction: index % 2 ? 'outbound' : 'inbound',
      body: index % 2 ? `Nothing much, and you? ${index}` : `How are you, number ${index}?`,
      createdAt: new Date(Date.now() - 120_000 - (9 - index) * 10_000).toISOString(),
      sourceHash: `benchmark:${firstId + chat}:${index}`,
    })),
  }));
  // The service takes up to 120 chats at once.
  for (const part of [conversations.slice(0, 100), conversations.slice(100)]) {
    await service.post(
      '/api/internal/ondi/messages',
      { creatorId, conversations: part },
      { 'x-dovra-internal-token': internalToken },
    );
  }
}
