import type { RevenueEvent } from '../../../shared/dashboard.ts';
import type { Dashboard } from './dashboard-data.ts';

export interface TopSpender {
  id: string;
  fanId: number | string;
  fanName: string;
  fanHandle: string;
  totalSpentCents: number;
  currency: string;
  creatorId: string;
  creatorName: string;
  /** Of the month's events; fans met only by their lifetime spend have none of these. */
  lastActiveAt?: string;
  eventType?: string;
  eventCount?: number;
  trend: 'live';
}

const listed = 15;

/**
 * The scope's biggest spenders, largest first. What a fan has spent in a lifetime holds the month's sales already: those
 * only tell when the fan was last active, and of buyers without a record.
 */
export function buildTopSpenders({
  dashboard,
  creatorParam = 'all',
  thresholdDollars = 100,
}: {
  dashboard: Pick<Dashboard, 'topFans' | 'monthlyCreatorBreakdown' | '_revenueEvents'> &
    Partial<Pick<Dashboard, 'smartLists'>>;
  creatorParam?: string;
  thresholdDollars?: number;
}): TopSpender[] {
  const threshold = Math.max(0, Number(thresholdDollars) || 0) * 100;
  const creators = new Map(
    dashboard.monthlyCreatorBreakdown.map(({ creator_id, creator_name, creator_handle }) => [
      String(creator_id),
      creator_name || creator_handle || 'Creator',
    ]),
  );
  const inScope = (row: { creator_id: number }) =>
    creatorParam === 'all' || String(row.creator_id) === creatorParam;

  const spenders = new Map<string, TopSpender>();
  const fans = [...dashboard.topFans, ...(dashboard.smartLists?.whales ?? [])];
  for (const fan of fans.filter(inScope)) {
    const creatorId = String(fan.creator_id ?? '');
    spenders.set(String(fan.id), {
      id: String(fan.id),
      fanId: fan.id,
      fanName: fan.display_name || fan.handle || '',
      fanHandle: fan.handle || fan.platform_fan_id || '',
      totalSpentCents: fan.total_spend_cents,
      currency: 'USD',
      creatorId,
      creatorName: creators.get(creatorId) ?? '',
      trend: 'live',
    });
  }
  for (const event of (dashboard._revenueEvents ?? []).filter(inScope)) {
    const spender = withEvent(spenders, event, creators);
    if (spender) spenders.set(spender.id, spender);
  }
  return [...spenders.values()]
    .filter(({ totalSpentCents }) => totalSpentCents >= threshold)
    .sort((a, b) => b.totalSpentCents - a.totalSpentCents)
    .slice(0, listed);
}

function withEvent(
  spenders: ReadonlyMap<string, TopSpender>,
  event: RevenueEvent,
  creators: ReadonlyMap<string, string>,
): TopSpender | null {
  const payload = recordIn(event.raw_payload);
  const fanId = event.fan_id ?? textOf(payload.fan_id, payload.fanId, payload.platformFanId);
  const id = String(fanId);
  if (!id) return null;
  const known = spenders.get(id);
  // A fan with a record who isn't among the biggest.
  if (event.fan_id && !known) return null;
  // A purchase that the shell reported tells of its buyer in a record.
  const buyer = recordOf(payload.fan);
  const fanName =
    known?.fanName || textOf(payload.fan_name, payload.name, payload.fan, buyer.displayName, buyer.handle);
  const creatorId = String(event.creator_id);
  const isLatest = !known?.lastActiveAt || event.created_at > known.lastActiveAt;
  return {
    id,
    fanId: known?.fanId ?? id,
    fanName,
    fanHandle: known?.fanHandle || textOf(payload.fan_handle, payload.handle, buyer.handle) || fanName,
    totalSpentCents: (known?.totalSpentCents ?? 0) + (event.fan_id ? 0 : event.amount_cents),
    currency: event.currency || known?.currency || 'USD',
    creatorId,
    creatorName: creators.get(creatorId) ?? known?.creatorName ?? '',
    lastActiveAt: isLatest ? event.created_at : known.lastActiveAt,
    eventType: event.eventType?.toLowerCase() || known?.eventType || 'event',
    eventCount: (known?.eventCount ?? 0) + 1,
    trend: 'live',
  };
}

/** The first that is a text or number; a record in their place says nothing. */
const textOf = (...values: unknown[]): string =>
  values.map((value) => (typeof value === 'number' ? String(value) : value)).find(isText) ?? '';

const isText = (value: unknown): value is string => typeof value === 'string' && value !== '';

const recordOf = (value: unknown) =>
  typeof value === 'object' && value !== null ? (value as Record<string, unknown>) : {};

/** What a purchase's report said; one that is no JSON object says nothing. */
function recordIn(text: string | null): Record<string, unknown> {
  try {
    return recordOf(JSON.parse(text || '{}'));
  } catch {
    return {};
  }
}
