import type { Clock } from '../../base/clock.ts';
import { toText } from '../../base/values.ts';
import type { ScriptMediaItem } from '../../crm/scripts/script-media.ts';
import type { Reader, Value } from '../../store/database.ts';

const identities = [
  'fansly_media_id',
  'account_media_id',
  'media_id',
  'vault_item_id',
  'path',
  'local_path',
] as const;

/** The agent's one name for a medium; empty when nothing identifies it. */
export const ondiMediaKey = (item: ScriptMediaItem): string =>
  identities.map((name) => (item[name] === 0 ? '' : toText(item[name]).trim().toLowerCase())).find(Boolean) ??
  '';

/** Each medium under all its names: scripts use any of them, and Fansly may sell a copy that has an id of its own. */
const keysOf = (db: Reader, media: string, parameters: Record<string, Value>): Set<string> =>
  new Set(
    db
      .all<Record<string, number | string | null>>(
        `SELECT DISTINCT sold.*, v.fansly_media_id AS file, v.account_media_id, v.media_id
         FROM (${media}) sold LEFT JOIN vault_items v ON v.id = sold.vault_item_id`,
        parameters,
      )
      .flatMap((row) => Object.values(row).map((id) => toText(id).trim().toLowerCase()))
      .filter(Boolean),
  );

const sales = `SELECT vault_item_id, fansly_media_id FROM media_sales
  WHERE fan_id = @fanId AND creator_id = @creatorId`;
const offered = `SELECT m.vault_item_id, m.fansly_media_id FROM ppv_offers o
  JOIN ppv_offer_media m ON m.offer_id = o.id WHERE o.fan_id = @fanId AND o.creator_id = @creatorId`;

/** What the fan has bought, or has been shown in an offer of the last day. */
export const unavailableOndiMediaKeys = (
  { db, clock }: { db: Reader; clock: Clock },
  creatorId: number,
  fanId: number,
): Set<string> =>
  keysOf(
    db,
    `${offered} AND (o.status = 'purchased' OR o.status IN ('prepared', 'sent')
       AND julianday(COALESCE(o.sent_at, o.created_at)) >= julianday(@now) - 1)
     UNION ${sales}`,
    { creatorId, fanId, now: clock.now() },
  );
