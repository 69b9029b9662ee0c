/** Marks an agency's hidden creator that owns records whose creator is unknown. Lists and figures leave it out. */
export const PLACEHOLDER_CREATOR_ID = 'manual:default';

/** One entry of the agency's creator list. */
export interface CreatorWithStats {
  id: number;
  platform_creator_id: string;
  handle: string | null;
  /** Of her account at Fansly, once that is known. */
  account_id?: string | null;
  display_name: string;
  avatar_url: string | null;
  gender: 'female' | 'male' | 'transgender';
  is_visible: 0 | 1;
  status: 'active' | 'inactive' | 'removed' | 'needs-context';
  connection_status: string;
  connection_health: string;
  last_sync_at: string | null;
  followers_count: number | null;
  fan_count: number;
  verified_revenue_cents: number;
  employee_count: number;
}
