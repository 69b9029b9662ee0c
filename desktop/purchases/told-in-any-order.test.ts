/** Two creators sell at one price, and their pages come and go. Each report comes when it likes, or never. */
import { expect, test } from 'vitest';
import { fakeClock } from '../../testing/fake-clock.ts';
import type { SyncCreatorEntry } from '../service/creators.ts';
import { createPurchaseAlerts } from './alerts.ts';
import { toldSalesInMemory } from './testing/told-sales.ts';
import type { PurchaseImport } from './booking.ts';

const price = 1_500;
/**
 * What the history total rises by for a sale at that price, so one sale arrives under two amounts.
 */
const net = 1_200;

interface Notice {
  fingerprint: string;
  happenedAt: string;
}

/**
 * Plans both creators' steps first, then runs them by time. All random numbers are drawn while
 * planning, so what the alerts do can't change the course of a seed.
 */
async function play(seed: number) {
  let state = seed * 7_919 + 1;
  // Seed 1 starts at 7,920; the first draw makes that 382,306,320, or about 0.178. Products stay
  // far below 2^53, so the remainders are exact.
  const random = () => (state = (state * 48_271) % 2_147_483_647) / 2_147_483_647;
  const within = (least: number, most: number) => Math.round(least + random() * (most - least));
  const clock = fakeClock();
  const start = clock.millis();
  const iso = (time: number) => new Date(time).toISOString();
  const announced: string[] = [];
  const booked = new Set<string>();
  const alerts = createPurchaseAlerts({
    mainWindow: { push: (channel) => void announced.push(channel), focusDesktopApp: async () => undefined },
    desktop: { supportsNotices: false, showNotice: () => () => undefined },
    service: {
      async post(_path, body) {
        const { creatorId, sourceHash } = body as PurchaseImport;
        // A booking repeated under the same hash counts once, and equal hashes of two creators
        // stay apart.
        booked.add(`${creatorId} ${sourceHash}`);
        return { ok: true, status: 200, body: {} };
      },
    },
    creators: { getCreatorById: (id) => ({ id }) as SyncCreatorEntry },
    maySeeCreator: async () => true,
    findBuyer(purchase) {
      const buyer = { chatAccountId: '1', chatIdentityVerified: true };
      alerts.handlePurchaseAlert({ ...purchase, ...buyer }, 'buyers');
    },
    findNames: () => undefined,
    searchSale: async () => false,
    toldSalesFile: toldSalesInMemory(),
    clock,
    log: () => undefined,
  });

  const steps: [at: number, step: () => void][] = [];
  const expected = { announced: 0, booked: 0 };
  // Fansly's clock is another one.
  const fanslyAhead = within(-20_000, 20_000);
  for (const creatorId of [7, 8]) {
    const notices: Notice[] = [];
    const passedOn = new Set<Notice>();
    let sold = 0;
    const tell = (input: object, source: string) =>
      alerts.handlePurchaseAlert({ creatorId, ...input }, source);
    const tellOf = (transport: string, notice: Notice) => {
      // Socket and list share one notice object, so whichever brings it first is the only one to
      // tell of it.
      if (passedOn.has(notice)) return;
      passedOn.add(notice);
      const detectedAt = notice.happenedAt;
      tell({ ...notice, amountCents: price, chatGroupId: '9', detectedAt, transport }, 'notifications');
    };
    // Remembers what a reader last saw of a running total. If two sales came since, a look at the
    // page balance tells of one rise of 3,000 cents.
    const totalOf = (transport: string, source: string, share: number) => {
      let [counted, since] = [0, start];
      const look = () => {
        const fingerprint = `${transport}:${counted}:${sold}:${clock.millis()}:${source}`;
        const rise = {
          amountCents: (sold - counted) * share,
          risenSince: iso(since),
          fingerprint,
          transport,
        };
        if (sold > counted) {
          // The rise above already holds the earlier moment; the next one counts from here.
          since = clock.millis();
          tell(rise, source);
        }
        counted = sold;
      };
      // Takes over the new total without a word, so sales since the last look never show up as a
      // rise here.
      return { look, reload: () => void ([counted, since] = [sold, clock.millis()]) };
    };
    const history = totalOf('revenue-delta', 'history', net);
    const pages = [1, 2].map((page) => ({
      balance: totalOf('header-revenue', `balance ${page}`, price),
      toast(buyer: string, mayBeOld = false) {
        // The time is part of it, so a toast repeated after a reload has another fingerprint.
        const fingerprint = `${buyer}:${clock.millis()}`;
        const toast = { amountCents: price, buyer, fingerprint, mayBeOld, detectedAt: clock.now() };
        tell(toast, `toasts ${page}`);
      },
      /** In a chat that was just opened, a toast is sure to be new when it has gone. */
      toastInNewChat(buyer: string) {
        const fingerprint = `${buyer}:${clock.millis()}`;
        const toast = { amountCents: price, buyer, fingerprint, detectedAt: clock.now() };
        tell({ ...toast, mayBeListed: true }, `toasts ${page}`);
        return () => tell({ ...toast, seenAt: toast.detectedAt }, `toasts ${page}`);
      },
    }));

    let at = 10_000;
    for (let number = within(1, 5); number > 0; number -= 1) {
      const soldAt = (at += within(5_000, 90_000));
      const moment = () => soldAt + within(1, 1_500);
      const later = () => soldAt + within(1, 60_000);
      const maybe = (chance: number, when: number, step: () => void) => {
        const happens = random() < chance;
        if (happens) steps.push([when, step]);
        return happens;
      };
      const buyer = random() < 0.7 ? 'Sam' : 'Ada';
      // Beyond the exact range of a number, hence BigInt. Creator 7's sale 3 ends in 703, so no
      // two sales share an id.
      const id = 700_000_000_000_000_000n + BigInt(creatorId * 100 + number);
      const notice = { fingerprint: `fansly:${id}`, happenedAt: iso(start + soldAt + fanslyAhead) };
      const readList = () => notices.forEach((each) => tellOf('notification-api', each));
      steps.push([soldAt, () => void (notices.push(notice), (sold += 1))]);
      // The one reading of the list that is certain for each sale; the others hang on chance.
      steps.push([soldAt + 60_000, readList]);
      let isNamed = false;
      for (const page of pages) {
        const { balance } = page;
        const shownAt = moment();
        if (random() < 0.3) {
          // Filled in when the toast shows. The later step must call it through a closure, or it
          // would keep this empty one.
          let goes = () => {};
          steps.push([shownAt, () => void (goes = page.toastInNewChat(buyer))]);
          steps.push([shownAt + 6_000, () => goes()]);
          isNamed = true;
        } else if (maybe(0.7, shownAt, () => page.toast(buyer))) isNamed = true;
        maybe(0.5, moment(), () => tellOf('websocket', notice));
        // A page that was just loading shows the new balance from its beginning.
        steps.push([moment(), random() < 0.5 ? balance.look : balance.reload]);
        maybe(0.5, later(), readList);
        maybe(0.3, later(), history.look);
        const reloadedAt = soldAt + within(2_000, 30_000);
        // The reload is planned even for an unnamed sale. An old toast needs one shown on either
        // page so far, and comes at least 5 seconds after the sale, when that one has appeared.
        if (maybe(0.5, reloadedAt, balance.reload) && isNamed) {
          maybe(0.5, reloadedAt + 3_000, () => page.toast(buyer, true));
        }
      }
      expected.announced += 1;
      expected.booked += 1;
    }
  }
  for (const [at, step] of steps.sort(([a], [b]) => a - b)) {
    // Step times count from the start, so only the remaining gap is passed.
    clock.advance(start + at - clock.millis());
    step();
  }
  await clock.pass(5_000);
  // Bookings still under way have to end before they are counted.
  await alerts.finish();
  return {
    told: {
      announced: announced.filter((channel) => channel === 'dovra:purchase-alert').length,
      booked: booked.size,
    },
    expected,
  };
}

test('however toasts, notifications, socket, balance and history mix with reloads, each sale counts once', async () => {
  for (let seed = 1; seed <= 100; seed += 1) {
    const { told, expected } = await play(seed);
    // The seed stands on both sides so that a failure names the run to repeat.
    expect({ seed, ...told }).toEqual({ seed, ...expected });
  }
});
