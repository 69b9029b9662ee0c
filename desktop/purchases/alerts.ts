/**
 * Every sale that the shell hears of comes here, from wherever: it is announced once, with an alert in the window and a
 * notice of the system, and booked once.
 */
import type { Clock } from '../../shared/clock.ts';
import type { PurchaseAlert, PurchaseNotificationHealth } from '../../shared/desktop-bridge.ts';
import { interactivePartitionForCreator } from '../../shared/fansly/partitions.ts';
import type { FanslyRecord } from '../../shared/fansly/records.ts';
import type { Desktop } from '../platform/platform.ts';
import type { WriteRuntimeLog } from '../runtime/log.ts';
import type { CreatorDirectory } from '../service/creators.ts';
import type { ServiceClient } from '../service/client.ts';
import type { MainWindow } from '../window/main-window.ts';
import type { MaySeeCreator } from '../window/may-see.ts';
import { type AnnouncedSale, createAnnouncedSales, type SaleReport } from './announced-sales.ts';
import { createBookings, type BookingOptions } from './booking.ts';
import { buyerNameOf, normalizePurchaseAlert, purchaseAmountLabel } from './purchase-alert.ts';
import { createToldSales, type SearchToldSale, type ToldSalesFile } from './told-sales.ts';

/** The window hands on what the service reports: those sales are booked already. */
export const FROM_WINDOW = 'window';

/** How long a notice waits for the buyer's name. Where a mere number tells of the sale, that takes up to three requests. */
const NAMING_MS = 6_000;

type AlertHealth = Omit<PurchaseNotificationHealth, 'monitoredCreators' | 'liveMonitors' | 'appHidden'>;

const noSignal: Omit<AlertHealth, 'supported'> = {
  lastSignalAt: '',
  lastTransport: '',
  lastAmountCents: 0,
  lastDetectionLatencyMs: null,
  lastNativeShownAt: '',
  lastNativeError: '',
};

export interface PurchaseAlerts {
  /**
   * Takes any record that tells of a sale. `source` is the page or feed that it came from: one source tells of each sale
   * once, so its second report of the same price is a second sale.
   */
  handlePurchaseAlert: (input: FanslyRecord, source: string) => void;
  /** Books what was sold before anybody watched, and tells nobody. */
  bookPastSale: (input: FanslyRecord) => void;
  readonly health: AlertHealth;
  /** Forgets every sale: what follows belongs to another workspace. Done when those that can be booked are. */
  finish(): Promise<void>;
}

interface AlertOptions {
  mainWindow: Pick<MainWindow, 'push' | 'focusDesktopApp'>;
  desktop: Pick<Desktop, 'supportsNotices' | 'showNotice'>;
  service: Pick<ServiceClient, 'post'>;
  creators: Pick<CreatorDirectory, 'getCreatorById'>;
  maySeeCreator: MaySeeCreator;
  findBuyer: BookingOptions['findBuyer'];
  findNames: BookingOptions['findNames'];
  searchSale: SearchToldSale;
  toldSalesFile: ToldSalesFile;
  clock: Clock;
  log: WriteRuntimeLog;
}

/** Empty while nobody has named the buyer. */
const buyerOf = ({ reports }: AnnouncedSale) =>
  reports.map(({ alert }) => buyerNameOf(alert)).find(Boolean) ?? '';

export function createPurchaseAlerts(options: AlertOptions): PurchaseAlerts {
  const { mainWindow, desktop, creators, maySeeCreator, clock, log } = options;
  const toldSales = createToldSales(options.toldSalesFile, options.searchSale, clock);
  let workspace = createWorkspaceSales();
  let health = { ...noSignal };
  const unnamed = new Map<AnnouncedSale, () => void>();

  function createWorkspaceSales() {
    const sales = createAnnouncedSales(clock);
    return { sales, bookings: createBookings({ ...options, toldSales, onBooking: sales.remember }) };
  }

  function handlePurchaseAlert(input: FanslyRecord, source: string) {
    const report = readReport(input, source);
    const { creatorId, amountCents } = report.alert;
    if (amountCents === 0) return;
    const creator = creatorId ? creators.getCreatorById(creatorId) : null;
    const { sales, bookings } = workspace;
    const told = sales.take(report);
    for (const sale of told.sales) {
      if (source === FROM_WINDOW) bookings.isBooked(sale);
      else if (creator) bookings.book(sale, interactivePartitionForCreator(creator));
      const { alert } = sale.reports[0]!;
      const name = alert.creator || creator?.display_name || creator?.handle || '';
      // The window's sale of nobody is the test of the alerts, which everybody may make.
      const isTest = source === FROM_WINDOW && !creatorId;
      if (told.isNews) void announce(sale, { ...alert, creator: name }, isTest);
      else if (buyerOf(sale)) unnamed.get(sale)?.();
    }
  }

  function bookPastSale(input: FanslyRecord) {
    const report = readReport(input, 'past');
    const creator = report.alert.creatorId ? creators.getCreatorById(report.alert.creatorId) : null;
    const { sales, bookings } = workspace;
    if (creator && report.alert.amountCents > 0)
      bookings.book(sales.takePast(report), interactivePartitionForCreator(creator));
  }

  function readReport(input: FanslyRecord, source: string): SaleReport {
    const alert = normalizePurchaseAlert(input, clock.now());
    const time = (value: unknown) => (typeof value === 'string' && Date.parse(value)) || undefined;
    return {
      alert,
      source,
      takenAt: time(input.seenAt) ?? clock.millis(),
      happenedAt: time(input.happenedAt),
      risenSince: time(input.risenSince),
      mayBeOld: input.mayBeOld === true,
      mayBeListed: input.mayBeListed === true,
    };
  }

  /** The books get every sale, the window only those of creators whom its user may see. */
  async function announce(sale: AnnouncedSale, alert: PurchaseAlert, isTest: boolean) {
    const told = workspace;
    // Somebody else may sit there by the time of the answer, or of a click, even from another workspace.
    const isSeen = async () => (isTest || (await maySeeCreator(alert.creatorId))) && workspace === told;
    if (!(await isSeen())) return;
    const { kind, amountCents, currency, buyer, transport, detectedAt } = alert;
    const latency = Math.max(0, clock.millis() - Date.parse(detectedAt));
    health.lastSignalAt = clock.now();
    health.lastTransport = transport;
    health.lastAmountCents = amountCents;
    health.lastDetectionLatencyMs = Number.isNaN(latency) ? null : latency;
    log(
      'purchase-alert',
      `${kind} ${amountCents} ${currency} ${buyer} via=${transport} latencyMs=${health.lastDetectionLatencyMs ?? 'unknown'}`,
    );
    mainWindow.push('dovra:purchase-alert', alert);
    const notifyWithName = () => {
      // A later report has named the buyer, so the alert's own text names nobody.
      const named = !buyerNameOf(alert) && buyerOf(sale);
      if (named) mainWindow.push('dovra:purchase-named', { ...alert, buyer: named, rawText: '' });
      notify(sale, alert, isSeen);
    };
    if (isTest || buyerOf(sale)) return notifyWithName();
    const notifyNow = () => {
      timer.cancel();
      unnamed.delete(sale);
      void isSeen().then((seen) => seen && notifyWithName());
    };
    const timer = clock.after(NAMING_MS, notifyNow);
    unnamed.set(sale, notifyNow);
  }

  function notify(sale: AnnouncedSale, alert: PurchaseAlert, isSeen: () => Promise<boolean>) {
    if (!desktop.supportsNotices) {
      health.lastNativeError = 'Native notifications are not supported';
      return;
    }
    const isTip = alert.kind === 'tip';
    const buyer = buyerOf(sale);
    const isTold = alert.rawText.includes(buyer);
    const text =
      (isTold && alert.rawText) ||
      `${buyer || alert.buyer} har ${isTip ? 'skickat dricks' : 'köpt innehåll'}.`;
    desktop.showNotice({
      title: `${isTip ? 'Dricks mottagen' : 'Nytt köp'} · ${purchaseAmountLabel(alert)}`,
      body: `${alert.creator || 'Dovra live'}\n${text}`,
      onClick: () => {
        void mainWindow.focusDesktopApp();
        void isSeen().then((seen) => seen && mainWindow.push('dovra:purchase-open', alert));
      },
      onShow: () => {
        health.lastNativeShownAt = clock.now();
        health.lastNativeError = '';
        log('purchase-notification', `native notification shown via=${alert.transport}`);
      },
      onError: ({ message }) => {
        health.lastNativeError = message || 'Unknown notification error';
        log('purchase-notification', `native notification failed: ${health.lastNativeError}`);
      },
    });
  }

  return {
    handlePurchaseAlert,
    bookPastSale,
    get health() {
      return { supported: desktop.supportsNotices, ...health };
    },
    async finish() {
      const { bookings } = workspace;
      workspace = createWorkspaceSales();
      health = { ...noSignal };
      await bookings.finish();
      await toldSales.finish();
    },
  };
}
