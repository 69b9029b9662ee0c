import { safeJsonArray } from '../../base/values.ts';
import { isPreview, parseScriptMediaItems, type ScriptMediaItem } from '../../crm/scripts/script-media.ts';
import { bestSellingScripts } from '../../crm/scripts/script-rows.ts';
import type { Reader } from '../../store/database.ts';
import { scriptOrder } from '../settings/settings.ts';
import { ondiMediaKey } from './media-keys.ts';

/** A priced script with media, as the agent may offer it. One offer carries two paid media at most. */
export interface OndiCatalogScript {
  id: number;
  creator_id: number | null;
  title: string;
  body: string;
  price_cents: number;
  category: string;
  sale_count: number;
  revenue_cents: number;
  use_count: number;
  media_json: string;
  vault_item_id: number | null;
  preview_vault_item_id: number | null;
  mediaKeys: string[];
  paidMediaCount: number;
  originalPaidMediaCount: number;
  conversionRate: number;
  revenuePerSendCents: number;
  /** Only the custom mix, which is no stored script, carries its media itself. */
  mediaItems?: ScriptMediaItem[];
  totalDurationSeconds?: number;
  mediaSummary?: string[];
  isCustomMix?: true;
}

/** What a creator's agent may sell, in the order of the playbook, then of what sells best. */
export function ondiScripts(db: Reader, agencyId: number, creatorId: number): OndiCatalogScript[] {
  const order = scriptOrder(
    safeJsonArray(
      db.value('SELECT ppv_sequence FROM ai_agent_settings WHERE creator_id = ? AND agency_id = ?', [
        creatorId,
        agencyId,
      ]),
    ),
  );
  const position = ({ id }: { id: number }) => (order.includes(id) ? order.indexOf(id) : order.length);
  return bestSellingScripts(db, agencyId, creatorId)
    .map((row) => {
      const items = parseScriptMediaItems(row);
      const media = paidMedia(items);
      const perUse = (amount: number) => (row.use_count > 0 ? amount / row.use_count : 0);
      return {
        id: row.id,
        creator_id: row.creator_id,
        title: row.title,
        body: row.body,
        price_cents: row.price_cents,
        category: row.category,
        sale_count: row.sale_count,
        revenue_cents: row.revenue_cents,
        use_count: row.use_count,
        media_json: JSON.stringify(items),
        vault_item_id: row.vault_item_id,
        preview_vault_item_id: row.preview_vault_item_id,
        mediaKeys: [...new Set(media.map(ondiMediaKey))],
        paidMediaCount: Math.min(2, media.length),
        originalPaidMediaCount: media.length,
        conversionRate: perUse(row.sale_count),
        revenuePerSendCents: Math.round(perUse(row.revenue_cents)),
      };
    })
    .filter((script) => script.price_cents > 0 && script.originalPaidMediaCount > 0)
    .sort((a, b) => position(a) - position(b));
}

/** The media that a buyer gets, without those that nothing identifies. */
export const paidMedia = (items: ScriptMediaItem[]): ScriptMediaItem[] =>
  items.filter((item) => !isPreview(item) && ondiMediaKey(item));
