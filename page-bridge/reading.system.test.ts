/*
 * Runs the whole app against a simulated Fansly site and checks what is read from its pages. The
 * first case asks through the window for the vault, a fan's earnings and a scan of the chats. The
 * second watches the badges beside a fan's name in the embedded page. Each case first fills the
 * site's world with fans, chats and sales, and then opens a chat, since the page has to be
 * embedded before it can be read.
 */
import { expect, test, vi } from 'vitest';
import { startAppOnFansly } from '../testing/fansly-site/app.ts';
import { priced } from '../testing/fansly-site/creator.ts';
import { patient } from '../testing/patient.ts';

test("the window gets the vault, a fan's purchases with pictures, and all that the chats have sold", async () => {
  const { site, creators, window, embed } = await startAppOnFansly();
  const [{ fansly, id, partition }] = creators as [(typeof creators)[0]];
  for (let count = 0; count < 120; count++) fansly.addMedium();
  const sam = site.world.addFan({ username: 'sam', displayName: 'Sam' });
  const chat = site.world.openChat(fansly, sam);
  const offer = fansly.offer(fansly.media[0]!.media, { permissions: priced(15_000) });
  // The attachment ties the message to the offer, and the sale below names that message, so the
  // purchase can be traced to its picture.
  const attachments = [{ contentType: 1, contentId: offer.id, pos: 0 }];
  const message = site.world.write(chat, fansly, 'For you', { attachments });
  site.sell({ creator: fansly, fan: sam, cents: 1_500, message }).everywhere();
  await embed(creators[0]!, `/messages/${chat.groupId}`);

  // The arguments are written into the script as JSON, so only plain data can be passed.
  const ask = (member: string, ...given: unknown[]) =>
    window.run<any>(`crmDesktop.${member}(...${JSON.stringify(given)})`);
  // The three are asked for at once, so they must also work while the others are running.
  const [vault, earnings, scan] = await Promise.all([
    ask('syncFanslyVault', { partition, creatorId: id }),
    ask('getFanEarnings', { partition, creatorId: id, platformFanId: sam.id, force: true }),
    ask('scanRevenueLab', { creatorId: id, groupLimit: 25 }),
  ]);
  expect(vault.items).toHaveLength(120);
  expect(earnings).toMatchObject({
    ok: true,
    totals: { totalCents: 1_500 },
    mediaPurchases: [
      { amountCents: 1_500, media: { thumbnailUrl: expect.stringMatching(/^data:image\/jpeg/) } },
    ],
  });
  expect(scan).toMatchObject({ ok: true, groupsFailed: 0 });
});

test('fans are shown with what they have spent, and a purchase changes it', async () => {
  // The second creator's page is built differently, with other controls and a message field in a
  // shadow root. Both must show the same badges.
  const { site, creators, embed } = await startAppOnFansly({
    creators: [{}, { controls: 'div', composer: 'shadow' }],
  });
  const sam = site.world.addFan({ username: 'sam', displayName: 'Sam' });
  await Promise.all(
    creators.map(async (creator) => {
      const { fansly } = creator;
      const chat = site.world.openChat(fansly, sam);
      fansly.earn('tip', sam, 2_000);
      const page = await embed(creator, `/messages/${chat.groupId}`);
      // The badge is the element right after the name. Its height is read too, which shows that
      // its styles have been applied.
      const badges = () =>
        page.run(`[...document.querySelectorAll('strong')].map((name) => {
          const badge = name.nextElementSibling;
          return [name.textContent, badge?.textContent, badge && getComputedStyle(badge).height];
        })`);
      const shows = (tier: string) =>
        vi.waitFor(
          async () =>
            expect(await badges()).toEqual([
              ['Sam', tier, '17px'],
              ['Sam', tier, '18px'],
            ]),
          patient,
        );
      // The tip of 2,000 cents makes a buyer, and 9,000 more make a whale. The first badge has to
      // be awaited before the sale, or the change would not be seen.
      await shows('BUYER');
      site.sell({ creator: fansly, fan: sam, cents: 9_000 }).everywhere();
      await shows('WHALE');
      await page.run(`void document.querySelector('a[href="/home"]').click()`);
      await vi.waitFor(
        async () => expect(await page.run(`document.querySelector('.dovra-fan-spend-tag')`)).toBeNull(),
        patient,
      );
    }),
  );
});
