/*
 * Runs the scans and searches against a simulated Fansly site with a clock of its own, and checks
 * both their answers and the requests they cost. Each test calls start for a fresh world, fills it
 * with chats, messages and earnings, and may plant faults on single paths. Calls that need
 * requests are wrapped in finish, while a bare await shows that an answer came from memory.
 * Messages and the ledger are filled separately, so a test can let them disagree.
 */
import { describe, expect, it } from 'vitest';
import { priced } from '../../testing/fansly-site/creator.ts';
import type { Account } from '../../testing/fansly-site/records.ts';
import { fanslyApi } from '../testing/fansly-api.ts';
import { createChatIdentities } from '../chat/identities.ts';
import { createAgentInbox } from './agent-inbox.ts';
import { createReadFanEarningsPages } from './earnings-pages.ts';
import { createFanEarnings, createReadFanBooks } from './fan-earnings.ts';
import { ondiInboxPageCoverage } from './inbox-coverage.ts';
import { createPpvHistory } from './ppv-history.ts';
import { createPpvScan } from './ppv-scan.ts';
import { createSaleSearch } from './sale-search.ts';

const minute = 60_000;

/**
 * Wires the real scans to one page of the simulated site. They share the page, its identities and
 * the loader of purchases, so what one call has learned is still there for the next call in the
 * same test.
 */
function start() {
  const fansly = fanslyApi();
  const opened = fansly.openPage();
  const identities = createChatIdentities({ ...opened, isMessagesView: () => true });
  // The open chat is the site's ready-made one with sam, whichever fan a test asks about.
  const page = { ...opened, identities, openChat: { resolveActiveGroupId: () => fansly.chat.groupId } };
  const loadFanslyPurchasedPpvs = createPpvHistory({
    ...page,
    // Stands in for the reading of images. Its data URL is what the first test recognises in the
    // thumbnail of a purchase.
    readThumbnail: async () => ({ url: 'data:image/jpeg;base64,', kind: 'image' }),
  });
  const readFanEarningsPages = createReadFanEarningsPages(page);
  const { world, ada } = fansly;
  const addChat = (name: string) => world.openChat(ada, world.addFan({ username: name }));

  /** The creator has sold media to the fan in their chat, the ledger aside. */
  function sell(chat: ReturnType<typeof addChat>, cents: number, media = 1) {
    // The site's prices are in tenths of a cent: 1,500 cents become 15,000.
    const sold = { ...priced(cents * 10) };
    const common = { purchased: true, whitelist: [{ accountId: chat.fan.id }], permissions: sold };
    // In a bundle the single offers carry no price or buyer. Those belong to the bundle, so the
    // sale counts once and not once for each medium.
    const offers = Array.from({ length: media }, () =>
      ada.offer(ada.addMedium().media, media > 1 ? {} : common),
    );
    const id =
      media > 1
        ? ada.bundle({ accountMediaIds: offers.map((offer) => offer.id), ...common }).id
        : offers[0]!.id;
    // The type of the attachment has to fit the id: 2 goes with a bundle, 1 with a single offer.
    world.write(chat, ada, 'For you', {
      attachments: [{ contentType: media > 1 ? 2 : 1, contentId: id, pos: 0 }],
    });
  }

  const earnings = { ...page, readFanEarningsPages, loadFanslyPurchasedPpvs };
  return {
    ...fansly,
    searchSale: createSaleSearch({ ...page, readFanBooks: createReadFanBooks(earnings) }),
    addChat,
    sell,
    identities,
    fanEarnings: createFanEarnings(earnings),
    ppvScan: createPpvScan({ ...page, loadFanslyPurchasedPpvs }),
    inbox: createAgentInbox(page).scanFanslyOndiConversations,
  };
}

describe("a fan's earnings", () => {
  // The ledger knows the amounts and the chat knows the media; the result has to join both. Of the
  // 2,000 cents paid, 1,600 are left after a fifth is taken off, and 1,200 of the 1,500 for the
  // set. The spaces around the id must not matter.
  it('are explained by the open chat, bundles with all their media', async () => {
    const { fanEarnings, finish, ada, sam, chat, sell } = start();
    sell(chat, 1_500, 3);
    ada.earn('mediaSet', sam, 1_500);
    ada.earn('tip', sam, 500);
    const result = await finish(fanEarnings({ platformFanId: ` ${sam.id} `, handle: '@sam' }));
    expect(result).toMatchObject({
      ok: true,
      fan: { platformFanId: sam.id, handle: '@sam', totalSpendCents: 2_000 },
      totals: { media_set: 1_500, tip: 500, netTotalCents: 1_600 },
      mediaPurchases: [
        { amountCents: 1_500, netAmountCents: 1_200, groupId: chat.groupId, media: { itemCount: 3 } },
      ],
    });
    const [purchase] = result.ok ? result.mediaPurchases : [];
    expect(purchase!.media.items).toHaveLength(3);
    expect(purchase!.media.thumbnailUrl).toMatch(/^data:image/);
    expect(purchase!.media.items[0]!.thumbnailAddress).toMatch(/^https:/);
    // Fields with this word in their names serve the search for a thumbnail and must not reach the
    // caller.
    expect(JSON.stringify(purchase)).not.toContain('Candidates');
  });

  // Eight sets of six media make 48 media, while the ledger holds one sum of 8 × 1,500 = 12,000
  // cents. All eight purchases must still be told apart.
  it('are read in time for a fan with many sets, and their media only once', async () => {
    const { fanEarnings, finish, ada, sam, chat, sell, clock, log } = start();
    for (let set = 0; set < 8; set++) sell(chat, 1_500, 6);
    ada.earn('mediaSet', sam, 12_000);
    const fields = { platformFanId: sam.id, force: true };
    // Measured on the simulated clock, so the limit of 20 seconds doesn't depend on the speed of
    // the machine.
    const start_ = clock.millis();
    const result = await finish(fanEarnings(fields));
    expect(clock.millis() - start_).toBeLessThan(20_000);
    const { mediaPurchases } = result as Extract<typeof result, { ok: true }>;
    expect(mediaPurchases.map(({ media }) => media.items.length)).toEqual(Array(8).fill(6));
    log.clear();
    // Though force asks for fresh earnings, the media read a moment ago must be used again.
    await finish(fanEarnings(fields));
    expect(log.to('/account/media')).toEqual([]);
  });

  // Sam's chat holds a sale of the very amount that kim has paid. Matching by amount alone would
  // give kim a purchase from somebody else's chat, so the total stands and the list stays empty.
  it('are not explained by the chat of another fan', async () => {
    const { fanEarnings, finish, ada, identities, addChat, sell, chat } = start();
    const kim = addChat('kim');
    sell(chat, 1_500);
    ada.earn('media', kim.fan, 1_500);
    // Makes the chats of both fans known before the earnings are asked for.
    await finish(identities.refreshMessagingIdentities());
    const result = await finish(fanEarnings({ platformFanId: kim.fan.id }));
    expect(result).toMatchObject({ totals: { media: 1_500 }, mediaPurchases: [] });
  });

  // A thousand tips don't fit in one answer of the ledger, and the total of 100,000 cents proves
  // that none is left out. The messages fail throughout, which must not make the earnings partial.
  it('are read once for all who ask, whole, and stand without the chat', async () => {
    const { fanEarnings, finish, ada, sam, log, faults, clock } = start();
    const newest = clock.now();
    for (let count = 0; count < 1_000; count++) ada.earn('tip', sam, 100, clock.millis() - count * minute);
    faults.answer('/message', { status: 500 });
    const fields = { platformFanId: sam.id, force: true };
    // Both calls start before either is done, so the second joins the first despite force and gets
    // the same object.
    const [first, joined] = await finish(Promise.all([fanEarnings(fields), fanEarnings(fields)]));
    expect(first).toBe(joined);
    expect(first).toMatchObject({ ok: true, partial: false, totals: { totalCents: 100_000 } });
    // A later sale counts on top, and the newest one isn't later.
    expect(first.ok && first.until > newest).toBe(true);
    // Two pages for both callers together; without the joining there would be four.
    expect(log.to('/account/wallets/earnings/stats/accounts')).toHaveLength(2);
    // No finish here: the kept result answers without any request having to be driven.
    expect(await fanEarnings({ platformFanId: sam.id })).toBe(first);
  });

  // The first row fails on the fan's id, the others on what the ledger answers: silence, a body
  // without the expected content, and a refusal whose own words are passed on.
  it.each([
    ['1234567', {}, 'invalid_fan_identity'],
    ['', { hang: 'headers' } as const, 'fansly_earnings_timeout'],
    ['', { body: { success: true, response: {} } }, 'Fansly returned an unexpected response'],
    ['', { body: { success: false, error: { details: 'Not you' } } }, 'Not you'],
  ])('fail with a reason: %s %o', async (id, fault, reason) => {
    const { fanEarnings, finish, sam, faults } = start();
    faults.answer('/account/wallets/earnings/stats/accounts', fault);
    // The failure is a resolved value with a reason, not a rejection, so callers have to look at
    // ok.
    expect(await finish(fanEarnings({ platformFanId: id || sam.id }))).toEqual({ ok: false, reason });
  });
});

describe('the scan for bought messages', () => {
  // Holds 25 chats, the smallest window that the scan takes.
  const window = { force: false, groupLimit: 25, groupOffset: 0 };

  // Follows one window through three calls: incomplete, read anew, and then from memory.
  it('finds them in all chats, and counts those that it could not read', async () => {
    const { ppvScan, finish, addChat, sell, faults, chat } = start();
    const kim = addChat('kim');
    sell(chat, 1_000);
    sell(kim, 2_500);
    // Only kim's messages fail. The function returned takes the fault away again.
    const end = faults.answer('/message', {
      status: 500,
      when: ({ query }) => query.groupId === kim.groupId,
    });
    const first = await finish(ppvScan(window));
    // The failed chat is counted among the scanned ones too, and the offset moves past it. Two
    // rows in a window of 25 mean that there are no more.
    expect(first).toMatchObject({
      groupsScanned: 2,
      groupsFailed: 1,
      nextGroupOffset: 2,
      hasMoreGroups: false,
    });
    expect(first.purchases.map(({ amountCents }) => amountCents)).toEqual([1_000]);

    end();
    // Without force, this still reads again, because a result with failures that came in time
    // isn't kept.
    const second = await finish(ppvScan(window));
    expect(second).toMatchObject({ groupsFailed: 0 });
    expect(second.purchases).toHaveLength(2);
    expect(second.purchases.find(({ groupId }) => groupId === kim.groupId)).toMatchObject({
      amountCents: 2_500,
      fan: { platformFanId: kim.fan.id, handle: '@kim', displayName: 'kim' },
    });
    // The same object shows that the complete result was kept.
    expect(await ppvScan(window)).toBe(second);
  });

  // The refused chat doesn't count as a failure, because the inbox itself can still be read
  // afterwards. The result is therefore complete, and the purchase in the other chat is found.
  it('passes over a chat that Fansly never shows', async () => {
    const { ppvScan, finish, addChat, sell, faults, chat } = start();
    const kim = addChat('kim');
    sell(chat, 1_000);
    faults.answer('/message', { status: 403, when: ({ query }) => query.groupId === kim.groupId });
    const result = await finish(ppvScan(window));
    expect(result).toMatchObject({ groupsFailed: 0, groupsRefused: 1, nextGroupOffset: 2 });
    expect(result.purchases).toHaveLength(1);
  });

  // Two ways to the same end. With 429 one chat is refused and one fails, so the result is
  // incomplete without a further look. With 403 both chats are refused, and the second reading of
  // the inbox decides that the session is at fault.
  it.each([
    ['a chat is refused for good while another has to wait', 429],
    ['a session is shut out in the middle', 403],
  ])('keeps its place when %s', async (_case, status) => {
    const { ppvScan, finish, addChat, faults, chat } = start();
    const kim = addChat('kim');
    faults.answer('/message', { status: 404, when: ({ query }) => query.groupId === kim.groupId });
    faults.answer('/message', { status, when: ({ query }) => query.groupId === chat.groupId });
    if (status === 403) {
      let reads = 0;
      // Lets the scan's first reading of the inbox pass and refuses the check after it.
      faults.answer('/messaging/groups', { status, when: () => ++reads > 1 });
    }
    // A count above zero is what tells the caller to try this window again instead of moving on.
    const { groupsFailed } = await finish(ppvScan(window));
    expect(groupsFailed).toBeGreaterThan(0);
  });

  // Needs a scan that outlasts the 115 seconds a caller is thought to wait, hence the many chats.
  it('gives a result that came too late for its caller to the next one', async () => {
    const { ppvScan, finish, addChat, log, clock } = start();
    // Together with the chat that is there from the start these make 100, which fills the window.
    for (let count = 0; count < 99; count++) addChat(`fan${count}`);
    const request = { force: true, groupLimit: 100, groupOffset: 0 };
    const [late, joined] = await finish(Promise.all([ppvScan(request), ppvScan(request)]));
    expect(joined).toBe(late);
    expect(late.groupsScanned).toBe(100);
    // Twenty minutes lie beyond the ten of an ordinary kept result but within the hour of one that
    // nobody received.
    await clock.pass(20 * minute);
    log.clear();
    // Even with force the late result is handed over once, and it costs no request.
    expect(await ppvScan(request)).toBe(late);
    expect(log.all).toEqual([]);
    // Now it counts as received, so force starts a new scan. Two seconds are enough to see its
    // first requests, and its end isn't awaited.
    void ppvScan(request);
    await clock.pass(2_000);
    expect(log.all.length).toBeGreaterThan(0);
  });
});

describe("the agent's inbox", () => {
  // One chat ends with the fan's words, the other with the creator's media. The line break in the
  // text becomes a single space, and a message without text but with an attachment is told as
  // [Media].
  it('costs one request besides new questions, and tells who spoke last', async () => {
    const { inbox, finish, world, ada, sam, chat, addChat, log } = start();
    world.write(chat, sam, 'Hi\n there');
    const kim = addChat('kim');
    world.write(kim, ada, '', { attachments: [{ contentType: 1, contentId: ada.addMedium().id, pos: 0 }] });
    const result = await finish(inbox({ force: false, groupLimit: 100 }));
    expect(result).toMatchObject({ ok: true, groupsChecked: 2, aggregateGroupsResolved: 1 });
    const { conversations } = result as Extract<typeof result, { ok: true }>;
    expect(Object.fromEntries(conversations.map(({ groupId, messages }) => [groupId, messages]))).toEqual({
      [chat.groupId]: [
        {
          direction: 'inbound',
          body: 'Hi there',
          createdAt: expect.stringMatching(/^2026-03-10T/),
          sourceHash: `fansly-message:${chat.groupId}:${chat.messages[0]!.id}`,
        },
      ],
      [kim.groupId]: [expect.objectContaining({ direction: 'outbound', body: '[Media]' })],
    });
    expect(log.all).toHaveLength(2);
    // Another limit without force still gets the kept object.
    expect(await inbox({ force: false, groupLimit: 0 })).toBe(result);
    log.clear();
    // Force reads the inbox again, but the question in it is already known, so one request is
    // enough where the first run took two.
    const again = await finish(inbox({ force: true, groupLimit: 0 }));
    expect(again).toMatchObject({ conversations: expect.arrayContaining(conversations) });
    expect(log.all).toHaveLength(1);
  });

  // The 22 texts follow each other by a second, beginning a minute ago, so the last one is 39
  // seconds old. The first and the last are the ones that a shortened answer would lose.
  it('tells all that a fan wrote since the last answer, or nothing yet', async () => {
    const { inbox, finish, world, ada, sam, chat, faults, clock } = start();
    world.write(chat, ada, 'Hey', { at: clock.millis() - 30 * minute });
    const texts = ['im 16', ...Array.from({ length: 20 }, (_, index) => `and ${index}`), 'got a video?'];
    texts.forEach((text, index) =>
      world.write(chat, sam, text, { at: clock.millis() - minute + index * 1000 }),
    );
    const scan = async () => {
      const result = (await finish(inbox({ force: true, groupLimit: 100 }))) as any;
      return result.conversations.flatMap(({ messages }: any) => messages.map(({ body }: any) => body));
    };
    const mend = faults.answer('/message', { status: 500 });
    // While the messages can't be read the chat is left out entirely, instead of being told with a
    // part of what was said.
    expect(await scan()).toEqual([]);
    mend();
    expect(await scan()).toEqual(['Hey', ...texts]);
    // Telling the messages doesn't use them up: an unchanged chat gives the same answer again.
    expect(await scan()).toEqual(['Hey', ...texts]);
  });

  // The 130 new chats and the one from the start make 131 rows, so a second page has to be read
  // although the limit given is 100.
  it('reads on until yesterday, and reads single chats whose last message is unknown', async () => {
    const { inbox, finish, world, ada, log, clock, faults } = start();
    const fans: Account[] = Array.from({ length: 130 }, (_, index) =>
      world.addFan({ username: `f${index}` }),
    );
    for (const fan of fans) {
      world.write(world.openChat(ada, fan), fan, 'First', { at: clock.millis() - minute });
      // The chat just opened is the last in the world's list. Both messages bear the same time, so
      // their order can't come from the time alone.
      world.write(world.chats.at(-1)!, ada, 'Second', { at: clock.millis() - minute });
    }
    const silent = world.chats.at(-1)!;
    const answer = await finish(inbox({ force: true, groupLimit: 100 }));
    expect(answer).toMatchObject({ ok: true, inboxRowsRead: 131 });
    expect(log.to('/messaging/groups').map(({ query }) => query.offset)).toEqual(['0', '100']);

    // This row comes without any data on the last message, so the chat itself has to be read to
    // learn who spoke last.
    const row = { groupId: silent.groupId, partnerAccountId: silent.fan.id, unreadCount: 1 };
    faults.answer('/messaging/groups', { body: { success: true, response: { data: [row] } } });
    const { conversations } = (await finish(inbox({ force: true, groupLimit: 100 }))) as any;
    expect(conversations[0].messages.map(({ body }: any) => body)).toEqual(['First', 'Second']);
  });

  // Here the call rejects, unlike the earnings of a fan, which resolve to a reason.
  it('fails whole when a page of it fails', async () => {
    const { inbox, finish, faults } = start();
    faults.answer('/messaging/groups', { status: 403 });
    await expect(finish(inbox({ force: false, groupLimit: 100 }))).rejects.toThrow('fansly_groups_403');
  });

  // One old chat among 100 isn't enough, three are. With 31 chats of unknown age even 69 old ones
  // prove nothing, since a new one may be among the unknown.
  it('takes several old chats as proof that all new ones are read', () => {
    const page = (old: number, unknown = 0) => ({
      response: {
        data: Array.from({ length: 100 }, (_, id) => ({ id })),
        aggregationData: {
          groups: Array.from({ length: 100 - unknown }, (_, id) => ({
            id,
            lastMessage: { createdAt: id < old ? 1_000 : 2_000 },
          })),
        },
      },
    });
    // The cutoff is in milliseconds and the messages' times are in seconds: 1,000 s lies before
    // 1,500,000 ms, and 2,000 s after it.
    const reaches = (answer: unknown) => ondiInboxPageCoverage(answer, 1_500_000).reachesCutoff;
    expect([page(1), page(3), page(69, 31)].map(reaches)).toEqual([false, true, false]);
  });
});

describe('a sale that a text tells of', () => {
  // Two fans share a display name, so the books of both are returned, also of the one who paid
  // nothing. Before the tip the answer is false and not null, because both books could be read.
  it('is looked for in the books of everybody with that name, and of nobody else', async () => {
    const { searchSale, finish, ada, world, clock } = start();
    const namesakes = ['lark1', 'lark2'].map((username) => world.addFan({ username, displayName: 'Lark' }));
    const [first, second] = namesakes.map((fan) => world.openChat(ada, fan));
    const search = (text: string, agoMs = 1_000) => finish(searchSale({ text, amountCents: 500, agoMs }));
    const text = 'Lark has tipped you $5';
    expect(await search(text)).toMatchObject({ ok: true, isTold: false });
    ada.earn('tip', second!.fan, 500);
    expect(await search(text)).toMatchObject({
      isTold: true,
      books: [
        { fan: { platformFanId: first!.fan.id }, purchases: [] },
        { fan: { platformFanId: second!.fan.id }, purchases: [{ type: 'tip', amountCents: 500 }] },
      ],
    });
    // The tip is now ten minutes old, but the text speaks of a second ago. That is more than the
    // three minutes by which the times may differ.
    clock.advance(10 * minute);
    expect(await search(text)).toMatchObject({ isTold: false });
  });

  // The fan's display name reads like a purchase of $500, or 50,000 cents. As long as the books
  // show no such payment the text is only a name; once the tip is there, the same text tells of a
  // sale.
  it('has nothing to it when its words are but a name, and is found for who never wrote', async () => {
    const { searchSale, finish, ada, world } = start();
    const displayName = 'K. bought my heart for $500';
    const liked = world.addFan({ username: 'kay', displayName });
    world.openChat(ada, liked);
    const search = (text: string, amountCents: number) =>
      finish(searchSale({ text, amountCents, agoMs: 1_000 }));
    const isName = { isTold: false, isName: true };
    for (const text of [displayName, `${displayName} liked your post`])
      expect(await search(text, 50_000)).toMatchObject(isName);
    ada.earn('tip', liked, 50_000);
    expect(await search(displayName, 50_000)).toMatchObject({ isTold: true, isName: false });
    // No account fits, so no books are opened, and the answer is null instead of a denial.
    expect(await search('nobody has tipped you $7', 700)).toMatchObject({ isTold: null });
    // Has no chat at all and is found by asking for the account with that handle.
    const stranger = world.addFan({ username: 'ivy' });
    ada.earn('tip', stranger, 700);
    expect(await search('ivy has tipped you $7', 700)).toMatchObject({
      isTold: true,
      books: [{ fan: { platformFanId: stranger.id } }],
    });
  });

  /** Anna's chat lies behind 250 newer ones. */
  function behindACrowd(displayName: (index: number) => string = (index) => `Fan ${index}`) {
    const fansly = start();
    const { world, ada, log, finish, searchSale } = fansly;
    for (let index = 0; index < 250; index += 1)
      world.openChat(ada, world.addFan({ username: `fan${index}`, displayName: displayName(index) }));
    const anna = world.addFan({ username: 'anna7', displayName: 'Anna' });
    world.openChat(ada, anna);
    return {
      ...fansly,
      anna,
      // Each search is for 2,200 cents, a second ago unless the test says otherwise.
      search: (text: string, agoMs = 1_000) => finish(searchSale({ text, amountCents: 2_200, agoMs })),
      // Counts the inbox requests beyond the first page, which are the dear part of a search.
      olderReads: () =>
        log.all.filter(({ path, query }) => /groups$/.test(path) && query.offset !== '0').length,
    };
  }

  // The ways in which a text may name the same fan: by handle with or without brackets and in
  // other case, by a display name that no longer fits beside a handle that does, and by display
  // name alone.
  it.each(['(@anna7)', '@Anna7', 'Annie (@anna7)', 'Anna', '(Anna)'])(
    'is found for a fan of an old chat who is called %s',
    async (name) => {
      const { search, ada, anna } = behindACrowd();
      ada.earn('tip', anna, 2_200);
      expect(await search(`${name} has tipped you $22`)).toMatchObject({
        isTold: true,
        books: [{ fan: { platformFanId: anna.id }, purchases: [{ amountCents: 2_200 }] }],
      });
    },
  );

  // The fourth fan of the crowd is called Anna as well but has paid nothing. For a sale of a
  // second ago the search stops at this namesake and reads no older chats, as the ledger may just
  // be late.
  it('is looked for behind a namesake of a newer chat, once the ledger has had its time', async () => {
    const { search, ada, anna, olderReads } = behindACrowd((index) => (index === 3 ? 'Anna' : 'Bo'));
    ada.earn('tip', anna, 2_200);
    expect(await search('Anna has tipped you $22')).toMatchObject({ isTold: false });
    expect(olderReads()).toBe(0);
    // At exactly 60,000 ms the wait for the ledger is over, so the older chats are searched too.
    // The namesake's empty books come first, and then those of the fan who paid.
    expect(await search('Anna has tipped you $22', minute)).toMatchObject({
      isTold: true,
      books: [{ purchases: [] }, { fan: { platformFanId: anna.id } }],
    });
  });

  it('has all chats read once an hour at most, and their namesakes hide nobody of the newest', async () => {
    const { search, ada, world, clock, olderReads } = behindACrowd((index) => (index < 120 ? 'Bo' : 'Mike'));
    // The count is a running total: the first search reads two older pages, and the second adds
    // none.
    for (const reads of [2, 2]) {
      expect(await search('Nobody has tipped you $22')).toMatchObject({ isTold: null });
      expect(olderReads()).toBe(reads);
    }
    // The 130 older fans called Mike far outnumber the ten accounts that a search looks into. The
    // newest chats are tried first, so this one still gets a turn.
    const mike = world.addFan({ username: 'mike9', displayName: 'Mike' });
    world.write(world.openChat(ada, mike), mike, 'Hello');
    ada.earn('tip', mike, 2_200);
    expect(await search('Mike has tipped you $22')).toMatchObject({ isTold: true });
    // After more than an hour the older pages may be read anew, which brings the total from two to
    // four.
    clock.advance(61 * minute);
    await search('Nobody has tipped you $22');
    expect(olderReads()).toBe(4);
  });
});
