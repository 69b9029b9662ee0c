/*
 * Turns faults of the page and of its requests into diagnostics events and posts them to the local
 * service, as long as the user shares them. Window errors, unhandled rejections and the request
 * outcomes that the service announces all end in one report function, which looks up the current
 * view at the moment of the fault. Reports travel through the same service that is being observed,
 * so their own outcomes have to be left out.
 */
import { messageOf, type RequestOutcome, type Service } from '../data/service.ts';

export interface DiagnosticsEvent {
  severity: 'error' | 'warning';
  category: string;
  code: string;
  message: string;
  creatorId?: number;
  context: Record<string, unknown>;
}

const route = '/api/telemetry';

/** Posts diagnostics events, when the user shares them. It never fails. */
export type ReportDiagnostics = (event: DiagnosticsEvent) => void;

export function createDiagnosticsReporter(
  service: Service,
  platform: string,
  appVersion: () => string,
  isShared: () => boolean,
): ReportDiagnostics {
  return (event) => {
    // Consent and version are read anew for each event, so a changed choice counts from the next
    // event on. Without consent, nothing is sent or kept for later.
    if (!isShared()) return;
    const body = { platform, appVersion: appVersion(), event };
    service.send(route, { method: 'POST', body }).catch(() => undefined);
  };
}

/** Reports what goes wrong in the page and with its requests. */
export function watchForFaults(
  window: Window,
  service: Service,
  currentView: () => string,
  report: ReportDiagnostics,
) {
  const pageFault = (code: string, message: string) =>
    report({
      severity: 'error',
      category: 'renderer',
      code,
      message,
      context: { feature: 'global_error_boundary', view: currentView() },
    });
  window.addEventListener('error', ({ message }) =>
    pageFault('uncaught_window_error', message || 'Uncaught renderer error'),
  );
  // Anything can be rejected with, not only an Error. The fallback text is the reason as a string,
  // or the fixed sentence when the reason is null, undefined or empty.
  window.addEventListener('unhandledrejection', ({ reason }) =>
    pageFault(
      'unhandled_promise_rejection',
      messageOf(reason, String(reason ?? '') || 'Unhandled promise rejection'),
    ),
  );
  service.observe((outcome) => {
    const fault = requestFault(outcome);
    if (!fault) return;
    // The query is cut off and the rest limited to 100 characters: '/api/fans?creatorId=2' is
    // reported as '/api/fans'.
    const reason = outcome.path.split('?')[0]?.slice(0, 100);
    report({ ...fault, context: { feature: 'api_request', view: currentView(), reason } });
  });
}

function requestFault(outcome: RequestOutcome): Omit<DiagnosticsEvent, 'context'> | null {
  // A report about a report that failed would never end.
  if (outcome.path.includes(route)) return null;
  if ('error' in outcome) {
    return {
      severity: 'warning',
      category: 'network',
      code: 'network_request_failed',
      message: messageOf(outcome.error, 'CRM network request failed'),
    };
  }
  const { status } = outcome;
  // A status below 500 is an answer, such as 401 for somebody not signed in, and no fault. 503
  // becomes 'http_503'.
  if (status < 500) return null;
  return {
    severity: 'error',
    category: 'api',
    code: `http_${status}`,
    message: `CRM request failed with status ${status}`,
  };
}

/**
 * The user agent only counts when the platform is empty. 'MacIntel' gives 'macos', 'Win32' gives
 * 'windows', and 'Linux x86_64' or two empty strings give 'desktop'.
 */
export function platformName({ platform, userAgent }: Pick<Navigator, 'platform' | 'userAgent'>) {
  const text = platform || userAgent;
  if (/mac/i.test(text)) return 'macos';
  return /win/i.test(text) ? 'windows' : 'desktop';
}
