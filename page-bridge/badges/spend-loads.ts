/**
 * Knows what the fans on screen have spent. A tier rests on a fan's whole history with the creator, read from Fansly;
 * part of it would show a lower one, so it shows none.
 */
import { isFanslyFanEarningsUrl } from '../../shared/fansly/earnings.ts';
import { buildFanslyFanEarningsContext } from '../../shared/fansly/fan-earnings.ts';
import { verifiedFanSpendTag, type FanSpendTag } from '../../shared/fansly/fan-spend-tags.ts';
import { normalizeFanslyAccountId } from '../../shared/fansly/profile-links.ts';
import { recordOf } from '../../shared/fansly/records.ts';
import type { PageContext } from '../context.ts';
import type { Gateway } from '../gateway/gateway.ts';
import {
  earningsFailure,
  type FanEarningsPages,
  type ReadFanEarningsPages,
} from '../scans/earnings-pages.ts';

const FAN_SPEND_TAG_CACHE_MS = 10 * 60_000;
const FAN_SPEND_TAG_RETRY_MS = 5 * 60_000;
const FAN_SPEND_TAG_FETCH_CONCURRENCY = 2;
const PURCHASE_DELAY_MS = 5_000;

export interface FanSpend {
  accountId: string;
  totalSpendCents: number;
  tier: FanSpendTag;
  verified: true;
  source: 'fansly-earnings-api';
  fetchedAt: string;
  cachedAt: number;
}

type LoadAnswer = ({ ok: true } & FanSpend) | { ok: false; reason: string };

export interface SpendLoads {
  get: (accountId: string) => FanSpend | undefined;
  /** Never fails. */
  loadFanslyFanSpendTag: (platformFanId: string, options?: { force?: boolean }) => Promise<LoadAnswer>;
  /** Asks for a load when there is room; with `priority` before all others. */
  queueFanSpendTag: (accountId: string, options?: { force?: boolean; priority?: boolean }) => void;
  /** Uses what was read for another purpose. True when it told a fan's tier. */
  ingestFanSpendTagResponse: (address: URL, answer: unknown) => boolean;
  refreshFanSpendTagAfterPurchase: (platformFanId: string) => void;
}

interface LoadNeeds extends Pick<PageContext, 'clock'> {
  gateway: Pick<Gateway, 'readFanslyApiHeaders' | 'hasAuthorization'>;
  readFanEarningsPages: ReadFanEarningsPages;
  /** What is known has changed. */
  onChange: () => void;
}

interface Job {
  accountId: string;
  force: boolean;
}

export function createSpendLoads(needs: LoadNeeds): SpendLoads {
  const { clock, gateway, readFanEarningsPages, onChange } = needs;
  const known = new Map<string, FanSpend>();
  const failures = new Map<string, { failedAt: number; reason: string }>();
  const loading = new Map<string, Promise<LoadAnswer>>();
  const queue: Job[] = [];
  let queuedLoads = 0;

  function verifiedFanSpendFromRows(platformFanId: string, pages: FanEarningsPages): FanSpend | null {
    const context = buildFanslyFanEarningsContext({ platformFanId, ...pages, fetchedAt: clock.now() });
    if (!context.ok) return null;
    const { totalCents } = context.totals;
    const tier = verifiedFanSpendTag(totalCents, context);
    return (
      tier && {
        accountId: platformFanId,
        totalSpendCents: totalCents,
        tier,
        verified: true,
        source: 'fansly-earnings-api',
        fetchedAt: context.syncedAt,
        cachedAt: clock.millis(),
      }
    );
  }

  async function read(accountId: string): Promise<LoadAnswer> {
    if (!gateway.hasAuthorization()) return refusal('fansly_session_not_authenticated');
    try {
      const pages = await readFanEarningsPages(accountId, gateway.readFanslyApiHeaders());
      const spend = verifiedFanSpendFromRows(accountId, pages);
      if (!spend) return refusal(pages.partial ? 'fansly_earnings_partial' : 'unverified_fan_spend');
      known.set(accountId, spend);
      return { ok: true, ...spend };
    } catch (error) {
      return refusal(earningsFailure(error) || 'fansly_earnings_unavailable');
    }
  }

  async function load(accountId: string) {
    const answer = await read(accountId);
    if (answer.ok) failures.delete(accountId);
    else failures.set(accountId, { failedAt: clock.millis(), reason: answer.reason });
    loading.delete(accountId);
    onChange();
    return answer;
  }

  function start(accountId: string): Promise<LoadAnswer> {
    const running = loading.get(accountId) ?? load(accountId);
    loading.set(accountId, running);
    return running;
  }

  const recentFailure = (accountId: string) => {
    const failure = failures.get(accountId);
    return failure && clock.millis() - failure.failedAt < FAN_SPEND_TAG_RETRY_MS ? failure : undefined;
  };

  async function loadFanslyFanSpendTag(platformFanId: string, { force = false } = {}): Promise<LoadAnswer> {
    const accountId = normalizeFanslyAccountId(platformFanId);
    if (!accountId) return refusal('invalid_fan_identity');
    const spend = known.get(accountId);
    if (spend && !force && clock.millis() - spend.cachedAt < FAN_SPEND_TAG_CACHE_MS)
      return { ok: true, ...spend };
    const failure = !force && !loading.has(accountId) && recentFailure(accountId);
    return failure ? refusal(failure.reason) : start(accountId);
  }

  function queueFanSpendTag(platformFanId: string, { force = false, priority = false } = {}) {
    const accountId = normalizeFanslyAccountId(platformFanId);
    // After a failure even an aged entry waits: each render asks for it again.
    if (!accountId || loading.has(accountId) || recentFailure(accountId)) return;
    const index = queue.findIndex((job) => job.accountId === accountId);
    const job = queue[index] ?? { accountId, force };
    job.force ||= force;
    if (index >= 0 && !priority) return;
    if (index >= 0) queue.splice(index, 1);
    if (priority) queue.unshift(job);
    else queue.push(job);
    pumpFanSpendTagQueue();
  }

  function pumpFanSpendTagQueue() {
    while (queuedLoads < FAN_SPEND_TAG_FETCH_CONCURRENCY) {
      const job = queue.shift();
      if (!job) return;
      queuedLoads += 1;
      void loadFanslyFanSpendTag(job.accountId, job).finally(() => {
        queuedLoads -= 1;
        pumpFanSpendTagQueue();
      });
    }
  }

  function ingestFanSpendTagResponse(address: URL, answer: unknown) {
    const { response } = recordOf(answer);
    if (!isFanslyFanEarningsUrl(address.href) || !Array.isArray(response)) return false;
    // The sums of the months are other rows than the ledger's.
    if (/monthlystats/i.test(address.pathname)) return false;
    const query = address.searchParams;
    const limit = Math.max(1, Number(query.get('limit')) || 1_000);
    if (Number(query.get('offset') ?? 0) !== 0 || response.length >= limit) return false;
    const accountId = normalizeFanslyAccountId(query.get('correlationAccountId'));
    const spend = verifiedFanSpendFromRows(accountId, { rows: response, partial: false, until: clock.now() });
    if (!spend) return false;
    known.set(accountId, spend);
    onChange();
    return true;
  }

  function refreshFanSpendTagAfterPurchase(platformFanId: string) {
    const accountId = normalizeFanslyAccountId(platformFanId);
    if (!accountId) return;
    // Fansly's ledger needs a moment too.
    clock.after(PURCHASE_DELAY_MS, () => {
      void Promise.resolve(loading.get(accountId)).then(() => {
        known.delete(accountId);
        failures.delete(accountId);
        return start(accountId);
      });
    });
  }

  return {
    get: (accountId) => known.get(accountId),
    loadFanslyFanSpendTag,
    queueFanSpendTag,
    ingestFanSpendTagResponse,
    refreshFanSpendTagAfterPurchase,
  };
}

const refusal = (reason: string) => ({ ok: false as const, reason });
