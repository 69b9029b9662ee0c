/** What the cockpit reads of the service's answers about fans. */

export interface FanListRow {
  id: number;
  platform_fan_id: string;
  handle: string | null;
  display_name: string | null;
  /**
   * Cents, like the other amounts here; views convert them only for display.
   */
  total_spend_cents: number;
  creator_name?: string | null;
  /** Only in the inbox. */
  last_message_body?: string | null;
  /**
   * Missing or 0 makes the list show the total spend instead; 3 appears as "3 msg".
   */
  message_count?: number;
}

/**
 * The arrays are required, so views read length and call map without checks; a fan with nothing to
 * show must carry empty ones.
 */
export interface FanRecord extends FanListRow {
  tags: { id: number; name: string; color: string }[];
  notes: FanNote[];
  messages: { id: number; direction: 'inbound' | 'outbound'; body: string; created_at: string }[];
  events: { id: number; type: string; amount_cents: number; currency: string; raw_text: string | null }[];
  mediaEvents: {
    id: number;
    media_title: string | null;
    fansly_media_id: string | null;
    amount_cents: number;
    currency: string;
    raw_text: string | null;
  }[];
}

export interface FanNote {
  id: number;
  body: string;
  created_at: string;
}

/**
 * Empty strings are skipped like null: display_name "" with handle "mia" gives "mia".
 */
export const fanName = ({ display_name, handle }: Pick<FanListRow, 'display_name' | 'handle'>) =>
  display_name || handle || 'Unknown fan';
