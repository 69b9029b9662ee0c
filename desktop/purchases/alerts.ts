/**
 * Every sale that the shell hears of comes here, from wherever: it is announced once, with an alert in the window and a
 * notice of the system, and booked once.
 */
import type { Clock } from '../../shared/clock.ts';
import type { PurchaseAlert, PurchaseNotificationHealth } from '../../shared/desktop-bridge.ts';
import type { FanslyRecord } from '../../shared/fansly/records.ts';
import type { Desktop } from '../platform/platform.ts';
import type { WriteRuntimeLog } from '../runtime/log.ts';
import type { CreatorDirectory } from '../service/creators.ts';
import type { ServiceClient } from '../service/client.ts';
import type { MainWindow } from '../window/main-window.ts';
import type { MaySeeCreator } from '../window/may-see.ts';
import { createAnnouncedSales } from './announced-sales.ts';
import { createBookings } from './booking.ts';
import { normalizePurchaseAlert, purchaseAmountLabel } from './purchase-alert.ts';

/** The window hands on what the service reports: those sales are booked already. */
export const FROM_WINDOW = 'window';

type AlertHealth = Omit<PurchaseNotificationHealth, 'monitoredCreators' | 'liveMonitors' | 'appHidden'>;

export interface PurchaseAlerts {
  /**
   * Takes any record that tells of a sale. `source` is the page or feed that it came from: one source tells of each sale
   * once, so its second report of the same price is a second sale.
   */
  handlePurchaseAlert: (input: FanslyRecord, source: string) => void;
  readonly health: AlertHealth;
  /** Done when every sale that can be booked is. */
  finish(): Promise<void>;
}

interface AlertOptions {
  mainWindow: Pick<MainWindow, 'push' | 'focusDesktopApp'>;
  desktop: Pick<Desktop, 'supportsNotices' | 'showNotice'>;
  service: Pick<ServiceClient, 'post'>;
  creators: Pick<CreatorDirectory, 'getCreatorById'>;
  maySeeCreator: MaySeeCreator;
  clock: Clock;
  log: WriteRuntimeLog;
}

export function createPurchaseAlerts(options: AlertOptions): PurchaseAlerts {
  const { mainWindow, desktop, service, creators, maySeeCreator, clock, log } = options;
  const sales = createAnnouncedSales(clock);
  const bookings = createBookings({ service, onBooking: sales.remember, clock, log });
  const health = {
    lastSignalAt: '',
    lastTransport: '',
    lastAmountCents: 0,
    lastDetectionLatencyMs: null as number | null,
    lastNativeShownAt: '',
    lastNativeError: '',
  };

  function handlePurchaseAlert(input: FanslyRecord, source: string) {
    const alert = normalizePurchaseAlert(input, clock.now());
    if (alert.amountCents === 0) return;
    const taken = sales.take(alert, `${alert.transport} ${source}`);
    if (!taken) return;
    if (source === FROM_WINDOW) bookings.isBooked(taken.sale);
    else bookings.book(taken.sale);
    if (taken.isNews) void announce({ ...alert, creator: alert.creator || creatorName(alert.creatorId) });
  }

  function creatorName(creatorId: number | null): string {
    const creator = creatorId ? creators.getCreatorById(creatorId) : null;
    return creator?.display_name || creator?.handle || '';
  }

  /** The books get every sale, the window only those of creators whom its user may see. */
  async function announce(alert: PurchaseAlert) {
    if (!(await maySeeCreator(alert.creatorId))) return;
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
    notify(alert);
  }

  function notify(alert: PurchaseAlert) {
    if (!desktop.supportsNotices) {
      health.lastNativeError = 'Native notifications are not supported';
      return;
    }
    const isTip = alert.kind === 'tip';
    const text = alert.rawText || `${alert.buyer} har ${isTip ? 'skickat dricks' : 'köpt innehåll'}.`;
    desktop.showNotice({
      title: `${isTip ? 'Dricks mottagen' : 'Nytt köp'} · ${purchaseAmountLabel(alert)}`,
      body: `${alert.creator || 'Dovra live'}\n${text}`,
      onClick: () => {
        void mainWindow.focusDesktopApp();
        // Somebody else may sit there by now.
        void maySeeCreator(alert.creatorId).then(
          (isSeen) => isSeen && mainWindow.push('dovra:purchase-open', alert),
        );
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
    get health() {
      return { supported: desktop.supportsNotices, ...health };
    },
    finish: bookings.finish,
  };
}
