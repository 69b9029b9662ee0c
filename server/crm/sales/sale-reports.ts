import { parseInstant } from '../../base/clock.ts';
import { type JsonObject, isRecord, parseJsonArray, recordOf, toText } from '../../base/values.ts';
import type { Reader } from '../../store/database.ts';
import type { FanRow, VaultItemRow } from '../../store/rows.ts';
import { handleKey, nameInId } from '../fans/fan-identity.ts';
import type { LiveReport, MessageReport, NamedMedia } from './same-sale.ts';

/** What a stored or incoming purchase says as a live report. */
export function readLive(
  db: Reader,
  payload: JsonObject,
  paidAt: string,
  fanId: number,
  vaultItemId: number | null,
): LiveReport {
  return {
    paidAt: parseInstant(paidAt),
    fanId,
    buyerName: buyerNameOf(recordOf(payload.fan)),
    media: mediaOf(db, payload, vaultItemId),
  };
}

/** The name in the notice of a purchase that told no more of its buyer. */
const buyerNameOf = ({ reportedAs, platformFanId }: JsonObject): string =>
  handleKey(reportedAs) || handleKey(nameInId(platformFanId));

/** Without its own time, a message was sent in the days before it was read. */
const undatedMs = 3 * 86_400_000;

export function readMessage(
  db: Reader,
  payload: JsonObject,
  fan: Pick<FanRow, 'id' | 'handle' | 'display_name'>,
  vaultItemId: number | null,
): MessageReport {
  const until = parseInstant(toText(payload.receivedAt));
  const sentAt = parseInstant(toText(payload.createdAt));
  const aliases = db
    .all<{ handle: string }>('SELECT handle FROM fan_aliases WHERE fan_id = ?', [fan.id])
    .map(({ handle }) => handle);
  return {
    from: Number.isNaN(sentAt) ? until - undatedMs : sentAt,
    until,
    fanId: fan.id,
    buyerNames: [fan.handle, fan.display_name, ...aliases].map(handleKey).filter(Boolean),
    media: mediaOf(db, payload, vaultItemId),
  };
}

/** What a purchase calls its media on Fansly, and what the vault knows them by. */
export function mediaOf(db: Reader, payload: JsonObject, vaultItemId: number | null): NamedMedia {
  const items = parseJsonArray(payload.mediaItems).filter(isRecord);
  const inVault =
    vaultItemId === null
      ? undefined
      : db.get<VaultItemRow>('SELECT * FROM vault_items WHERE id = ?', [vaultItemId]);
  const ids = (values: unknown[]) => values.map((id) => toText(id).trim()).filter(Boolean);
  const files = ids([payload.fanslyFileId, ...items.map(({ mediaId }) => mediaId), inVault?.media_id]);
  const contents = ids([
    payload.fanslyMediaId,
    ...items.map(({ accountMediaId }) => accountMediaId),
    inVault?.account_media_id,
  ]);
  return { files, contents: contents.filter((id) => !files.includes(id)) };
}
