/*
 * Checks the logic behind the Revenue Lab without drawing its screens. The scan tests replace the
 * desktop bridge with a queue of prepared answers and read the outcome from the scan's store. The
 * report test holds every request open and answers by hand, so that it can choose which of two
 * overlapping loads finishes first. The rest feed small inputs to the price, filter and Swedish
 * wording functions.
 */
import { describe, expect, test, vi } from 'vitest';
import type { PageOperationResult } from '../../../shared/desktop-bridge.ts';
import type { DashboardEvent } from '../../../shared/dashboard.ts';
import type { RevenueLabPurchasedVariant } from '../../../shared/revenue-lab.ts';
import { fakeEnvironment } from '../../testing/fake-environment.ts';
import { createService } from '../../shell/data/service.ts';
import { textsFor } from '../../shell/texts/texts.tsx';
import { createDashboardData, emptyDashboard } from '../data/dashboard-data.ts';
import { filterVariants } from './best-sellers.tsx';
import { calendarOf } from '../../../shared/calendar.ts';
import { money, revenueLabPriceLabel } from './format.ts';
import { createPurchaseScan, type ScanRequest } from './purchase-scan.ts';
import { createReportData } from './report-data.ts';
import { localizeRevenueInsight } from './swedish.ts';

const { say } = textsFor('en');

describe('the purchase scan', () => {
  // Healthy and active unless told otherwise, so a test names only what should keep a creator from
  // being scanned.
  const creator = (id: number, connection_health = 'healthy', status = 'active') =>
    ({ id, connection_health, status }) as ScanRequest['creators'][number];
  // 5 purchases found and 3 imported leave 2 that were already saved, which is the figure the
  // summary must show.
  const found = (more: object = {}) => ({
    ok: true,
    groupsScanned: 40,
    purchasesFound: 5,
    imported: 3,
    savedToCloud: true,
    ...more,
  });

  // Each call to the bridge takes the next answer, and an Error is thrown instead of returned. The
  // `!` only quiets the type check: a call beyond the list gets undefined, so a test must queue as
  // many answers as it expects calls.
  function setUp(...answers: (PageOperationResult | Error)[]) {
    const scanRevenueLab = vi.fn(async () => {
      const answer = answers.shift()!;
      if (answer instanceof Error) throw answer;
      return answer;
    });
    const scan = createPurchaseScan(
      { scanRevenueLab },
      () => textsFor('en'),
      () => true,
    );
    const reload = vi.fn(async () => {});
    const start = (more: Partial<ScanRequest> = {}) =>
      scan.scanFanslyPurchases({
        force: true,
        older: false,
        activeCreatorId: 'all',
        creators: [creator(1), creator(2)],
        scanProgress: [],
        reload,
        ...more,
      });
    return { scan, start, reload, scanRevenueLab };
  }

  // The first creator is refused and the second succeeds, hence 1/2 confirmed and one not scanned.
  // One success is enough for the report to be reloaded, and only once for the whole run.
  test('sums what each creator’s chats brought, and goes on when one fails', async () => {
    const { scan, start, reload } = setUp({ ok: false, reason: 'fansly_session_unavailable' }, found());
    await start();
    expect(scan.state.getState()).toEqual({
      running: false,
      error: '',
      message:
        '40 chats checked · 3 new purchases added · 2 already saved · 1/2 creators confirmed in the cloud database · 1 creator could not be scanned right now',
    });
    expect(reload).toHaveBeenCalledOnce();
  });

  // Two timeouts and then a result make three calls for the one creator. The offset of 300 comes
  // from the stored progress. `hasMoreGroups: false` alone could pass for the end of the history,
  // but the 2 failed chats forbid that message.
  test('a scan that outlasts the wait is picked up, and unread chats are no end of the history', async () => {
    const late = { ok: false, reason: 'revenue_lab_scan_timeout' };
    const { scan, start, scanRevenueLab } = setUp(
      late,
      late,
      found({ groupsFailed: 2, hasMoreGroups: false }),
    );
    const progress = {
      creatorId: 7,
      nextGroupOffset: 300,
      groupsScanned: 300,
      historyComplete: false,
      lastScannedAt: '',
    };
    await start({ older: true, activeCreatorId: '7', scanProgress: [progress] });
    expect(scanRevenueLab).toHaveBeenCalledTimes(3);
    expect(scanRevenueLab).toHaveBeenLastCalledWith({
      creatorId: 7,
      force: true,
      groupLimit: 100,
      groupOffset: 300,
    });
    const { message } = scan.state.getState();
    expect(message).toContain('2 chats could not be read and are tried again');
    expect(message).not.toContain('all available history');
  });

  test('fails when nobody could be read, and runs once at a time', async () => {
    const { scan, start, reload, scanRevenueLab } = setUp({ ok: false, reason: 'a' }, new Error('b'));
    // Two starts at once over two creators would make four calls if both ran; two calls show that
    // the second start did nothing. A refusal and a thrown error end up in the same list of
    // reasons.
    await Promise.all([start(), start()]);
    expect(scan.state.getState()).toEqual({ running: false, message: '', error: 'a, b' });
    expect(scanRevenueLab).toHaveBeenCalledTimes(2);
    expect(reload).not.toHaveBeenCalled();
  });

  // Each of the three fails for a different cause: a stale session, a needed login, and an
  // inactive status with a healthy session.
  test('leaves alone whose session doesn’t work', async () => {
    const { start, scanRevenueLab } = setUp();
    await start({
      creators: [creator(1, 'stale'), creator(2, 'login_required'), creator(3, 'healthy', 'inactive')],
    });
    expect(scanRevenueLab).not.toHaveBeenCalled();
  });
});

test('the report is that of the period on the buttons, whatever a scan began with, and follows the sales', async () => {
  // Requests in the order they were sent, each with the function that answers it: 30 days, 365
  // days, its reload, the one after the sale, and 90 days.
  const asked: { days: number; answer: (answer: object) => void }[] = [];
  const world = fakeEnvironment({
    routes: {
      'GET /api/revenue-lab': ({ path }) =>
        new Promise((answer) => asked.push({ days: Number(path.split('days=')[1]), answer })),
    },
  });
  const service = createService(world, () => 'unreachable');
  const dashboard = createDashboardData(service, new Map(), {
    calendar: () => calendarOf('Europe/Stockholm'),
    clock: world.clock,
  });
  const reports = createReportData(service, dashboard);
  // Waits for `loading` to fall, so it suits only loads that raise it. The quiet load after a sale
  // never does, and is awaited by its `generatedAt` instead.
  const answerLast = async (body: object, status = 200) => {
    const { answer, days } = asked.at(-1)!;
    answer({ status, body: { periodDays: days, ...body } });
    await vi.waitFor(() => expect(reports.state.getState().loading).toBe(false));
  };
  const shownDays = () => reports.state.getState().report?.periodDays;

  reports.show('all', 30);
  // Taken while 30 days are wanted, as a scan would take it, and called after the switch to 365.
  const { reload } = reports;
  await answerLast({});
  reports.show('all', 365);
  expect(reports.state.getState()).toMatchObject({ loading: true, report: { periodDays: 30 } });
  void reload();
  // This request was replaced by the reload. Its made-up period of 1 would show up below if a late
  // answer could still land.
  asked[1]!.answer({ body: { periodDays: 1 } });
  await answerLast({});
  expect([asked.at(-1)!.days, shownDays()]).toEqual([365, 365]);

  const sale = { id: 9 } as DashboardEvent;
  dashboard.setDashboard({ ...emptyDashboard, recentEvents: [sale] });
  expect(reports.state.getState().loading).toBe(false);
  asked.at(-1)!.answer({ body: { periodDays: 365, generatedAt: 'after the sale' } });
  await vi.waitFor(() => expect(reports.state.getState().report?.generatedAt).toBe('after the sale'));
  // The same sale with another follower total: the ids of the recent events are unchanged, so no
  // fifth request may go out.
  dashboard.setDashboard({ ...emptyDashboard, recentEvents: [sale], allTimeFollowersTotal: 1 });
  expect(asked).toHaveLength(4);

  reports.show('all', 90);
  await answerLast({}, 500);
  expect(reports.state.getState()).toMatchObject({ report: null, error: 'Revenue Lab error (500)' });
  reports.leave();
  // Leaving empties the wanted address, so a scan that ends afterwards reloads nothing and the
  // count stays at 5.
  await reload();
  expect(asked).toHaveLength(5);
});

// Each row is laid over the base prices below. Equal ends give one price, a price sold twice
// counts as most common, and the bare base, whose commonest price sold once, falls back to the
// range.
test.each([
  [{ minimumPriceCents: 2000, maximumPriceCents: 2000 }, '$20 per sale'],
  [{ mostCommonPriceCents: 2500, mostCommonPriceSales: 2, purchases: 4 }, '$25 most common (2/4)'],
  [{}, '$19.99–$40 price range'],
])('%j sells at %s', (more, label) => {
  const prices = {
    minimumPriceCents: 1999,
    maximumPriceCents: 4000,
    purchases: 2,
    mostCommonPriceCents: 4000,
    mostCommonPriceSales: 1,
  };
  expect(revenueLabPriceLabel({ ...prices, ...more }, say)).toBe(label);
});

test('whole dollars go without cents', () => {
  expect([2000, 1999, 123_450, undefined].map((cents) => money(cents))).toEqual([
    '$20',
    '$19.99',
    '$1,234.50',
    '$0',
  ]);
});

test('a variant is found by its copy, creator and files', () => {
  const variant = (more: object) =>
    ({
      caption: '',
      messageText: '',
      title: '',
      creatorName: '',
      mediaItems: [],
      purchases: 1,
      itemCount: 1,
      ...more,
    }) as unknown as RevenueLabPurchasedVariant;
  const variants = [
    variant({ id: 'file', mediaItems: [{ title: 'Beach.mp4' }], itemCount: 2 }),
    variant({ id: 'copy', caption: 'To the BEACH', purchases: 3 }),
    variant({ id: 'other' }),
  ];
  const ids = (filter: object) =>
    filterVariants(variants, { search: '', minimumSales: 1, bundlesOnly: false, ...filter }).map(
      ({ id }) => id,
    );
  // The search ignores outer spaces and case, and looks at file titles as well as the copy.
  expect(ids({ search: ' beach ' })).toEqual(['file', 'copy']);
  expect(ids({ bundlesOnly: true })).toEqual(['file']);
  expect(ids({ minimumSales: 3 })).toEqual(['copy']);
});

// A code without a Swedish wording keeps its English text, and a missing insight passes through as
// undefined.
test('insights are worded in Swedish from their figures; unknown ones stay', () => {
  const insight = { tone: 'info', title: 'T', body: 'B' } as const;
  expect(
    localizeRevenueInsight({ ...insight, code: 'identity_missing', data: { anonymousOffers: 4 } }, 'sv').body,
  ).toMatch(/^4 utskick/);
  expect(localizeRevenueInsight({ ...insight, code: 'brand_new' }, 'sv')).toMatchObject(insight);
  expect(localizeRevenueInsight(undefined, 'sv')).toBeUndefined();
});
