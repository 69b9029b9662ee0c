// @vitest-environment happy-dom
import { act, cleanup, renderHook } from '@testing-library/react';
import { afterEach, describe, expect, test, vi } from 'vitest';
import type { PageOperationResult } from '../../../shared/desktop-bridge.ts';
import type { RevenueLabPurchasedVariant } from '../../../shared/revenue-lab.ts';
import { fakeEnvironment } from '../../testing/fake-environment.ts';
import { createAppWindow } from '../../shell/app-window.ts';
import { textsFor } from '../../shell/texts/texts.tsx';
import { AppWindowProvider } from '../../shell/window-context.tsx';
import { filterVariants } from './best-sellers.tsx';
import { money, revenueLabPriceLabel } from './format.ts';
import { createPurchaseScan, type ScanRequest } from './purchase-scan.ts';
import { useReport } from './report-load.ts';
import { localizeRevenueInsight } from './swedish.ts';

afterEach(cleanup);
const { say } = textsFor('en');

describe('the purchase scan', () => {
  const creator = (id: number, connection_health = 'healthy', status = 'active') =>
    ({ id, connection_health, status }) as ScanRequest['creators'][number];
  const found = (more: object = {}) => ({
    ok: true,
    groupsScanned: 40,
    purchasesFound: 5,
    imported: 3,
    savedToCloud: true,
    ...more,
  });

  function setUp(...answers: (PageOperationResult | Error)[]) {
    const scanRevenueLab = vi.fn(async () => {
      const answer = answers.shift()!;
      if (answer instanceof Error) throw answer;
      return answer;
    });
    const scan = createPurchaseScan({ scanRevenueLab }, () => textsFor('en'));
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
    await Promise.all([start(), start()]);
    expect(scan.state.getState()).toEqual({ running: false, message: '', error: 'a, b' });
    expect(scanRevenueLab).toHaveBeenCalledTimes(2);
    expect(reload).not.toHaveBeenCalled();
  });

  test('leaves alone whose session doesn’t work', async () => {
    const { start, scanRevenueLab } = setUp();
    await start({
      creators: [creator(1, 'stale'), creator(2, 'login_required'), creator(3, 'healthy', 'inactive')],
    });
    expect(scanRevenueLab).not.toHaveBeenCalled();
  });
});

test('an older report never covers a newer one', async () => {
  const answers = new Map<string, (answer: object) => void>();
  const world = fakeEnvironment({
    routes: { 'GET /api/revenue-lab': ({ path }) => new Promise((resolve) => answers.set(path, resolve)) },
  });
  const app = createAppWindow(world, 'dark');
  const { result, rerender } = renderHook(({ days }) => useReport('all', days), {
    initialProps: { days: 30 },
    wrapper: ({ children }) => <AppWindowProvider value={app}>{children}</AppWindowProvider>,
  });
  const answer = async (days: number, body: object) => {
    await vi.waitFor(() => expect(answers.has(`/api/revenue-lab?creatorId=all&days=${days}`)).toBe(true));
    await act(async () => answers.get(`/api/revenue-lab?creatorId=all&days=${days}`)!(body));
  };
  await vi.waitFor(() => expect(answers.size).toBe(1));
  rerender({ days: 365 });
  await answer(365, { body: { periodDays: 365 } });
  await answer(30, { body: { periodDays: 30 } });
  expect(result.current).toMatchObject({ loading: false, data: { periodDays: 365 } });

  rerender({ days: 90 });
  await answer(90, { status: 500, body: {} });
  await vi.waitFor(() =>
    expect(result.current).toMatchObject({ data: null, error: 'Revenue Lab error (500)', loading: false }),
  );
});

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
  expect(ids({ search: ' beach ' })).toEqual(['file', 'copy']);
  expect(ids({ bundlesOnly: true })).toEqual(['file']);
  expect(ids({ minimumSales: 3 })).toEqual(['copy']);
});

test('insights are worded in Swedish from their figures; unknown ones stay', () => {
  const insight = { tone: 'info', title: 'T', body: 'B' } as const;
  expect(
    localizeRevenueInsight({ ...insight, code: 'identity_missing', data: { anonymousOffers: 4 } }, 'sv').body,
  ).toMatch(/^4 utskick/);
  expect(localizeRevenueInsight({ ...insight, code: 'brand_new' }, 'sv')).toMatchObject(insight);
  expect(localizeRevenueInsight(undefined, 'sv')).toBeUndefined();
});
