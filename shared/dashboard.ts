/** The dashboard's figures of one scope, as the service answers and pushes them. Amounts are cents. */
export interface DashboardPayload {
  totals: {
    fan_count: number;
    total_spend_cents: number;
    new_this_week: number;
    /** Nothing counts these yet; until then screens say that they are unknown. */
    unread_count?: number;
    subscription_count?: number;
  };
  eventTotals: RevenueTypeTotal[];
  monthlyEventTotals: RevenueTypeTotal[];
  monthlyTotal: AmountAndCount;
  monthlyCreatorRevenue: (AmountAndCount & { creator_id: number; creator_name: string | null })[];
  monthlyCreatorBreakdown: (CreatorBreakdownRow & { followers_count_all_time: number })[];
  allTimeCreatorBreakdown: CreatorBreakdownRow[];
  allTimeTotal: AmountAndCount;
  allTimeEventTotals: RevenueTypeTotal[];
  allTimeFollowersTotal: number;
  allTimeDailyRevenue: DailyRevenueRow[];
  topFans: DashboardFan[];
  recentEvents: DashboardEvent[];
  dailyRevenue: DailyRevenueRow[];
  revenueGoal: RevenueGoalProgress | null;
  yesterdayHighlights: YesterdayHighlights;
  /** The first fans of each list; `smartListCounts` tells how many belong to it. */
  smartLists: Record<SmartList, DashboardFan[]>;
  smartListCounts: Record<SmartList, number>;
  /** Only on pushes: the change came from live Fansly data. */
  isRealtime?: boolean;
}

/** By what a fan's chat is found in the creator's Fansly page. */
export interface ChatPartner {
  creator_id: number;
  platform_fan_id: string;
  /** The chat, where anybody has read it. */
  platform_group_id?: string | null;
}

/** What screens show of a fan; the row has more. */
export interface DashboardFan extends ChatPartner {
  id: number;
  handle: string | null;
  display_name: string | null;
  total_spend_cents: number;
}

/** A purchase, tip or other event with the fan and creator that it belongs to. */
export interface DashboardEvent {
  id: number;
  type: string;
  amount_cents: number;
  currency: string;
  raw_text: string | null;
  created_at: string;
  handle: string | null;
  display_name: string | null;
  creator_name: string | null;
}

export type SmartList = 'whales' | 'vip' | 'cold' | 'newFans' | 'needsFollowUp';

export interface AmountAndCount {
  amount_cents: number;
  count: number;
}

export interface RevenueTypeTotal extends AmountAndCount {
  type: string;
}

export interface CreatorBreakdownRow {
  creator_id: number;
  creator_name: string | null;
  creator_handle: string | null;
  followers_count: number;
  total_cents: number;
  subscription_cents: number;
  media_cents: number;
  media_set_cents: number;
  tip_cents: number;
  live_cents: number;
  locked_text_cents: number;
}

export interface DailyRevenueRow extends AmountAndCount {
  date: string;
  amount: number;
  subscription_cents: number;
  media_cents: number;
  tip_cents: number;
  locked_text_cents: number;
  live_cents: number;
  adjusted_cents: number;
  followers_count?: number;
  new_followers?: number;
  row_total?: number;
  /** How many sales made the day's income; null where those that are known don't explain it. */
  sales?: number | null;
}

export interface RevenueGoalProgress {
  id: number;
  creator_id: number | null;
  creator_name: string | null;
  creator_handle: string | null;
  target_cents: number;
  current_cents: number;
  remaining_cents: number;
  progress_percent: number;
  is_complete: boolean;
  is_expired: boolean;
  days_remaining: number;
  currency: string;
  start_day: string;
  target_day: string;
}

export interface Earner {
  id: number;
  display_name: string | null;
  handle: string | null;
  avatar_url: string | null;
  total_cents: number;
}

export interface YesterdayHighlights {
  day: string;
  topCreator: Earner | null;
  topFan: (Earner & ChatPartner) | null;
}

export interface YesterdayReport {
  reportDay: string;
  comparisonDay: string;
  currency: 'USD';
  totals: {
    totalCents: number;
    subscriptionCents: number;
    mediaCents: number;
    tipCents: number;
    liveCents: number;
    lockedTextCents: number;
    previousCents: number;
    changePercent: number;
  };
  topCreator: Earner | null;
  topFan: Earner | null;
  needsAttention: number;
  rolling7: {
    totalCents: number;
    previousCents: number;
    dailyAverageCents: number;
    changePercent: number | null;
  };
  followers: {
    total: number;
    change: number;
    capturedDay: string | null;
    oldestCaptureDay: string | null;
    capturedCreators: number;
    comparableCreators: number;
    isBaseline: boolean;
  };
  leadingCategory: { key: string; amountCents: number; previousCents: number };
  forecast: { lowCents: number; highCents: number; basis: 'rolling_7_day_average' };
  hasSyncedData: boolean;
}

/** One calendar month of a scope's ledger. */
export interface RevenueHistoryMonth {
  monthStart: string;
  monthEnd: string;
  creatorId: number | 'all';
  dailyStats: DailyStat[];
  revenueEvents: RevenueEvent[];
}

/** The income of one creator on one day in one currency. */
export interface DailyStat {
  day: string;
  creator_id: number;
  currency: string;
  total_cents: number;
  subscription_cents: number;
  media_cents: number;
  tip_cents: number;
  live_cents: number;
  locked_text_cents: number;
  adjusted_cents: number;
}

export interface RevenueEvent {
  id: number;
  creator_id: number;
  fan_id: number | null;
  eventType: string;
  amount_cents: number;
  currency: string;
  raw_payload: string | null;
  created_at: string;
}
