import type { AgentCycleResult, AgentWorkspace } from '../../../shared/agent.ts';
import { startCloudStandIn } from '../../../testing/cloud/stand-in.ts';
import { fakeClock } from '../../../testing/fake-clock.ts';
import { type Answer, startTestService } from '../../testing/test-service.ts';

export type AgentService = Awaited<ReturnType<typeof startAgentService>>;

/**
 * The service with the cloud's model stood in for, at noon. `chats` gives each test an agency of its own whose one
 * creator the agent works for.
 */
export async function startAgentService(env: NodeJS.ProcessEnv = {}) {
  const cloud = await startCloudStandIn();
  const clock = fakeClock('2026-09-10T10:00:00.000Z');
  // The caller's variables come last and win, so a test can take the approval or the pilot away.
  // The creator made in chats is called "lark", so the pilot check has to see past the "@" and the
  // capital letter.
  const service = await startTestService({
    clock,
    http: fetch,
    env: {
      ...cloud.env,
      SUPPORT_APP_SECRET: 'support-1',
      DOVRA_AGENT_PILOT_HANDLE: '@Lark',
      DOVRA_FANSLY_AUTOMATION_APPROVED: '1',
      ...env,
    },
  });
  const { db } = service;
  // Counted across all agencies, because a new fan's row is found by this number alone.
  let lastId = 400_000_000;

  function chats() {
    const owner = service.owner();
    const creatorId = service.creator(owner.agencyId, 'lark');
    // Reads the clock at each call: at 10:00:00, ago(90) is 09:58:30, and later once the clock has
    // moved.
    const ago = (seconds: number) => new Date(clock.millis() - seconds * 1000).toISOString();

    /** What the shell reads in the fan's chat: texts with their age in seconds, the creator's with a ">" in front. */
    async function read(
      fan: { id: string },
      ...messages: [text: string, secondsAgo: number][]
    ): Promise<Answer> {
      // The source hash holds the text and its time. The same text and age give the same hash
      // while the clock stands still, and another one after it has moved.
      return service.shell.post('/api/internal/ondi/messages', {
        creatorId,
        conversations: [
          {
            groupId: `${fan.id}00`,
            fan: { platformFanId: fan.id, handle: `fan${fan.id}`, displayName: `Fan ${fan.id}` },
            messages: messages.map(([text, seconds]) => ({
              direction: text.startsWith('>') ? 'outbound' : 'inbound',
              body: text.replace(/^>/, ''),
              createdAt: ago(seconds),
              sourceHash: `fansly:${fan.id}:${text}:${ago(seconds)}`,
            })),
          },
        ],
      });
    }

    return {
      owner,
      creatorId,
      ago,
      read,
      /** A new fan who has written. */
      async fan(...messages: [text: string, secondsAgo: number][]) {
        const fan = { id: String(++lastId) };
        // Has to come first: the fan's row exists only after the service has read the chat, and
        // the query below counts on finding it.
        await read(fan, ...messages);
        return {
          ...fan,
          fanId: db.value<number>('SELECT id FROM fans WHERE platform_fan_id = ?', [fan.id])!,
        };
      },
      // Unlike cycle, this returns the plain answer, so a test can look at a refusal.
      settings: (values: object) => owner.put('/api/agent/settings', { creatorId, ...values }),
      /** Automatic, without hours of rest. */
      auto: (values: object = {}) =>
        owner.put('/api/agent/settings', {
          creatorId,
          mode: 'auto',
          quietHoursStart: '08:00',
          quietHoursEnd: '08:00',
          ...values,
        }),
      async cycle(): Promise<AgentCycleResult> {
        const { status, body } = await owner.post('/api/agent/cycle', { creatorId });
        // Throws on any other status and adds the service's last warning, so a broken cycle fails
        // at its cause and not at a later expectation.
        if (status !== 200) throw new Error(`${body.error} ${service.warnings.at(-1)}`);
        return body as AgentCycleResult;
      },
      workspace: async (): Promise<AgentWorkspace> =>
        (await owner.get(`/api/agent?creatorId=${creatorId}`)).body as AgentWorkspace,
      draft: (fanId: number, force = false) => owner.post('/api/agent/drafts', { creatorId, fanId, force }),
      /** A priced script with media of the creator's vault; answers its id. */
      script(title: string, priceCents: number, media = 1): number {
        // The media id has the creator's id in it, so scripts with the same title in two agencies
        // don't share media. With `media` 0 the script has none.
        const items = Array.from({ length: media }, (_, index) => {
          const name = `${title}-${index}`;
          const id = db.run(
            `INSERT INTO vault_items (creator_id, title, category, account_media_id, duration_seconds)
             VALUES (?, ?, 'All', ?, 60)`,
            [creatorId, name, `acc-${creatorId}-${name}`],
          ).id;
          return {
            vault_item_id: id,
            account_media_id: `acc-${creatorId}-${name}`,
            title: name,
            role: 'paid',
          };
        });
        return db.run(
          `INSERT INTO scripts (agency_id, creator_id, title, category, body, price_cents, media_json)
           VALUES (?, ?, ?, 'All', 'look', ?, ?)`,
          [owner.agencyId, creatorId, title, priceCents, JSON.stringify(items)],
        ).id;
      },
    };
  }

  const draftRoute = 'POST /api/agent/draft';
  // The service's own members come first, so that the stop below replaces its stop and ends the
  // cloud as well.
  return {
    ...service,
    cloud,
    clock,
    chats,
    /** What the model answers next, or always. */
    model: {
      next: (draft: object) => cloud.next(draftRoute, { body: { draft } }),
      fails: (script: Parameters<typeof cloud.next>[1]) => cloud.next(draftRoute, script),
      calls: () => cloud.callsTo(draftRoute),
    },
    async stop() {
      // The service goes first, so the cloud is still there for whatever it sends while stopping.
      await service.stop();
      await cloud.stop();
    },
  };
}
