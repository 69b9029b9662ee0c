/** One medium of a script, as it is stored with the script and sent to the creator's Fansly page. */
export interface ScriptMediaItem {
  /** The medium's row in the creator's vault; null while it isn't linked to one. */
  vault_item_id: number | null;
  /** By what Fansly knows the medium, whichever of the two ids below that is. */
  fansly_media_id: string;
  account_media_id: string;
  media_id: string;
  custom_filename: string;
  /** Where a picture of it lies. */
  path: string;
  title: string;
  mimetype: string;
  /** Fansly's own number; 2 is a video. */
  media_type: number | null;
  duration_seconds: number | null;
  /** Locked behind the script's price, or sent free beside it. */
  role: 'paid' | 'preview';
}

/** A script as the service lists it. Money is in cents. */
export interface ScriptRow {
  id: number;
  /** Null for a script that all creators share. */
  creator_id: number | null;
  title: string;
  category: string;
  /** May hold `{{name}}`, which stands for the fan. */
  body: string;
  price_cents: number;
  internal_notes: string;
  /** The JSON text of `tags_list`. */
  tags: string;
  tags_list?: string[];
  /** Read them with `listScriptMediaItems`: old ones lack fields. */
  media_items?: Partial<ScriptMediaItem>[];
  has_media: boolean;
  media_count: number;
  use_count: number;
  sale_count: number;
  revenue_cents: number;
  vault_item_id: number | null;
  preview_vault_item_id: number | null;
  vault_path?: string | null;
  preview_vault_path?: string | null;
}
