import type { PageOperationResult } from '../../shared/desktop-bridge.ts';
import type { PageJob, PageJobFields } from '../../shared/fansly/page-channels.ts';
import { interruptedStaging } from '../../shared/fansly/staging.ts';
import type { Page } from '../platform/platform.ts';
import { WRONG_ACCOUNT } from '../sessions/accounts.ts';
import type { PageExchange } from './exchange.ts';

/** How long each job may take, and what stands for an answer that never comes or says nothing. */
export const pageWork = {
  'session-check': { timeoutMs: 15_000, lost: 'session_check_timeout', empty: 'empty_session_check_result' },
  'vault-sync': { timeoutMs: 45_000, lost: 'vault_sync_timeout', empty: '' },
  'fan-earnings': {
    timeoutMs: 35_000,
    lost: 'fansly_earnings_timeout',
    empty: 'empty_fan_earnings_result',
  },
  // Nobody waits for it, and everybody else's requests go first.
  'sale-search': { timeoutMs: 300_000, lost: 'sale_search_timeout', empty: 'empty_sale_search_result' },
  'fan-names': { timeoutMs: 45_000, lost: 'fan_names_timeout', empty: 'empty_fan_names_result' },
  'revenue-lab-scan': { timeoutMs: 120_000, lost: 'revenue_lab_scan_timeout', empty: 'empty_scan_result' },
  'ondi-sync': { timeoutMs: 45_000, lost: 'ondi_sync_timeout', empty: 'empty_ondi_sync_result' },
  'ondi-send': { timeoutMs: 60_000, lost: 'ondi_send_timeout', empty: 'empty_ondi_send_result' },
  'stage-composer': { timeoutMs: 45_000, lost: 'stage_timeout', empty: 'empty_result' },
  'stage-probe': { timeoutMs: 20_000, lost: 'probe_timeout', empty: 'empty_probe_result' },
} as const satisfies Record<PageJob, { timeoutMs: number; lost: string; empty: string }>;

/** Has a job done in a page. Every outcome is a result, also that the page has gone. */
export type DoPageWork = <Job extends PageJob>(
  page: Page,
  job: Job,
  fields: PageJobFields[Job],
) => Promise<PageOperationResult>;

export const createPageWork =
  (exchange: PageExchange): DoPageWork =>
  async (page, job, fields) => {
    const answer = await exchange.ask(page, { job, fields }, pageWork[job].timeoutMs);
    if ('lost' in answer) {
      if (answer.lost === 'wrong account') return { ok: false, reason: WRONG_ACCOUNT };
      return job === 'stage-composer' && answer.lost !== 'timeout'
        ? interruptedStaging
        : { ok: false, reason: pageWork[job].lost };
    }
    const { result } = answer;
    if (typeof result !== 'object' || !result) return { ok: false, reason: pageWork[job].empty };
    return result as PageOperationResult;
  };
