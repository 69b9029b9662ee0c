import type { Page } from '../desktop/platform/platform.ts';
import type { ScriptMediaItem } from '../shared/scripts.ts';
import type { AccountMedium } from '../testing/fansly-site/records.ts';
import { type FanslyApp, openLink, pause, startFanslyApp, until } from './fansly-app.ts';
import { median, type Result } from './measure.ts';

const rounds = 3;
const media = 5_000;
/** As far away as the real site. */
const answerMs = 300;

interface Message {
  name: string;
  priceCents: number;
  roles: ScriptMediaItem['role'][];
  /** What sending may take, in times of Fansly's own, and the same while the vault is read. */
  limit: number;
  limitBesideVault: number;
}

const messages: Message[] = [
  { name: 'a text', priceCents: 0, roles: [], limit: 5, limitBesideVault: 5 },
  { name: 'a paid medium', priceCents: 1_500, roles: ['paid'], limit: 6, limitBesideVault: 10 },
  {
    name: 'one with a preview',
    priceCents: 1_500,
    roles: ['paid', 'preview'],
    limit: 25,
    limitBesideVault: 30,
  },
];

interface Cost {
  /** From the click to Fansly's answer. */
  app: number;
  /** What the stand-in took for the requests that made the message. */
  fansly: number;
}

/** What lies between a chatter's press of Send and the message in the chat, by itself and while a big vault is read. */
export async function benchSending(): Promise<Result[]> {
  const app = await startFanslyApp({});
  const { site, creator, partition } = app;
  try {
    const fan = site.world.addFan({ username: 'sam', displayName: 'Sam' });
    const chat = site.world.openChat(creator, fan);
    for (let count = 0; count < media; count++) creator.addMedium();
    await storeScripts(app, creator.media.slice(-2));
    const { window, page } = await app.openWorkspace();
    // The day's first start begins with yesterday's, over another screen.
    await press(window, 'Close report');
    await press(window, 'Fansly');
    await openLink(page, `/messages/${chat.groupId}`);
    await until(() => window.run<boolean>(`document.body.innerText.includes('@sam')`));
    for (const path of ['/message', '/account/media', '/media/vaultnew', '/messaging/groups'])
      site.faults.answer(path, { delayMs: answerMs });

    const alone = await sendAll();
    const synced = site.log.to('/media/vaultnew').length;
    void window.run(`void crmDesktop.syncFanslyVault(${JSON.stringify({ partition })})`);
    await until(async () => site.log.to('/media/vaultnew').length > synced + 3);
    const besideVault = await sendAll();
    return messages.flatMap(({ name, limit, limitBesideVault }, index) => [
      result(name, alone[index]!, limit),
      result(`${name}, while a vault of ${media} is read`, besideVault[index]!, limitBesideVault),
    ]);

    /** Each message in turn, so that all meet the same moods of the machine. */
    async function sendAll(): Promise<Cost[][]> {
      const costs: Cost[][] = messages.map(() => []);
      for (let round = 0; round < rounds; round++) {
        for (const [index, cost] of costs.entries())
          cost.push(await send(app, window, messages[index]!.name));
      }
      return costs;
    }
  } finally {
    await app.close();
  }
}

function result(name: string, costs: readonly Cost[], atMost: number): Result {
  const [ours, fanslys] = [median(costs.map(({ app }) => app)), median(costs.map(({ fansly }) => fansly))];
  return {
    name: `sending ${name}, from the click to Fansly's answer ÷ Fansly's own time`,
    ratio: ours / fanslys,
    limit: { atMost },
    details: `${ours.toFixed(0)} ms against ${fanslys.toFixed(0)} ms`,
  };
}

async function storeScripts({ service }: FanslyApp, sold: readonly AccountMedium[]): Promise<void> {
  const items = sold.map(({ id, mediaId, customFilename }) => ({
    fansly_media_id: id,
    account_media_id: id,
    media_id: mediaId,
    custom_filename: customFilename,
  }));
  const synced = JSON.parse(await service.post('/api/vault/sync', { creatorId: 1, items })) as {
    items: (ScriptMediaItem & { id: number })[];
  };
  for (const { name, priceCents, roles } of messages) {
    const media_items = roles.map((role, index) => {
      const { id, ...medium } = synced.items[index]!;
      return { ...medium, vault_item_id: id, role };
    });
    const script = { title: name, body: `For you: ${name}`, price_cents: priceCents, media_items };
    await service.post('/api/scripts', { creatorId: 1, ...script });
  }
}

async function send({ site }: FanslyApp, window: Page, title: string): Promise<Cost> {
  // The panel closes when the page learns more of its chat.
  await until(async () => {
    await window.run(`document.querySelector('[title="Scripts"][aria-expanded="false"]')?.click()`);
    return window.run<boolean>(`(${findButton})(${JSON.stringify(title)}).click() ?? true`);
  });
  await until(() => window.run<boolean>(`!!(${findButton})('Send')`));
  const before = site.log.all.length;
  const start = Date.now();
  await press(window, 'Send');
  const made = () =>
    site.log.all
      .slice(before)
      .filter(
        ({ method, path, answeredAt }) => method === 'POST' && /message$|media/.test(path) && answeredAt,
      );
  await until(async () => made().some(({ path }) => path.endsWith('/message')));
  const requests = made();
  // The dialog closes once the message is proved.
  await until(() => window.run<boolean>(`!(${findButton})('Send')`));
  // The same twice within ten seconds would be one message.
  await pause(3_500);
  return {
    app: requests.at(-1)!.answeredAt! - start,
    fansly: requests.reduce((sum, { time, answeredAt }) => sum + answeredAt! - time, 0),
  };
}

const press = (window: Page, name: string) =>
  until(() => window.run<boolean>(`(${findButton})(${JSON.stringify(name)}).click() ?? true`));

/** Runs in the window. */
const findButton = `(name) => [...document.querySelectorAll('button')].findLast((one) =>
  !one.disabled && (one.getAttribute('aria-label') ?? one.innerText).trim().split('\\n')[0] === name)`;
