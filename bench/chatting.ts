import { join } from 'node:path';
import type { ChromiumPage } from '../desktop/platform/chromium/page.ts';
import type { Page } from '../desktop/platform/platform.ts';
import { priced } from '../testing/fansly-site/creator.ts';
import { type FanslyApp, openLink, pause, startFanslyApp, until } from './fansly-app.ts';
import type { Result } from './measure.ts';
import { browserOf, knowsMemory, settledMemory } from './memory.ts';

/** As many buyers as a chatter writes with in an hour, and what each has bought. */
const [fans, pictures] = [24, 6];
const stretches = 4;

/** What an hour of going from chat to chat leaves in memory: much at first, and then no more. */
export async function benchChatting(): Promise<Result[]> {
  if (!knowsMemory) return [];
  const app = await startFanslyApp({ picturePixels: 480, photos: true });
  try {
    const chats = Array.from({ length: fans }, (_, index) => openBuyersChat(app, index));
    const { window, page } = await app.openWorkspace();

    const curve: { heap: number; all: number }[] = [];
    for (const [index, chat] of chats.entries()) {
      await openLink(page, `/messages/${chat.groupId}`);
      await until(() =>
        window.run<boolean>(`(${showsHistory})(${JSON.stringify(chat.fan.displayName)}, ${pictures})`),
      );
      if ((index + 1) % (fans / stretches) === 0) curve.push(await measure());
    }
    return [
      flattens("the window's own objects", ...curve.map(({ heap }) => heap)),
      flattens('all pages', ...curve.map(({ all }) => all)),
    ];

    async function measure() {
      const [heap] = await Promise.all([window, page].map(heapOf));
      return { heap: heap!, all: await settledMemory(browserOf(join(app.userData, 'Browser'))) };
    }
  } finally {
    await app.close();
  }
}

/** The first stretch of the curve makes the most. */
const flattens = (whose: string, ...curve: number[]): Result => ({
  name: `memory of ${whose} after the chats with ${fans} buyers ÷ after the first ${fans / stretches}`,
  ratio: curve.at(-1)! / curve[0]!,
  limit: { atMost: 1.5 },
  details: `${curve.map((megabytes) => megabytes.toFixed(0)).join(', ')} MB`,
});

function openBuyersChat({ site: { world }, creator }: FanslyApp, index: number) {
  const fan = world.addFan({ username: `fan${index}`, displayName: `Fan number ${index}.` });
  const chat = world.openChat(creator, fan);
  for (let count = 0; count < pictures; count++) {
    const sale = { purchased: true, whitelist: [{ accountId: fan.id }], permissions: priced(10_000) };
    const { id: contentId } = creator.offer(creator.addMedium().media, sale);
    world.write(chat, creator, 'For you', { attachments: [{ contentType: 1, contentId, pos: 0 }] });
  }
  creator.earn('media', fan, pictures * 1_000);
  return chat;
}

/** Runs in the window. */
const showsHistory = `(name, pictures) => document.body.innerText.includes(name) &&
  [...document.images].filter(({ src }) => src.startsWith('data:image/jpeg')).length >= pictures`;

/** What a page's own objects take, in megabytes, without those that nobody needs any more. */
async function heapOf(page: Page): Promise<number> {
  const { session } = page as ChromiumPage;
  // What one clean-up sets free may hold more that only the next one finds.
  for (let round = 0; round < 4; round++) {
    await session.send('HeapProfiler.collectGarbage');
    await pause(500);
  }
  const { usedSize } = await session.send('Runtime.getHeapUsage');
  return usedSize / 1_048_576;
}
