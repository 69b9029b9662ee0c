import { isRecord, safeJsonArray, toNullableInt } from '../../base/values.ts';
import type { Reader, Writer } from '../../store/database.ts';
import type { ScriptRecordRow } from '../../store/rows.ts';
import type { Settlement } from '../../store/settlement.ts';
import { findVaultItem } from '../vault/vault-lookup.ts';
import { type ScriptMediaItem, isPreview } from './script-media.ts';

/**
 * Two machines that have read one vault know its media by other ids. One of them counts from then on, and a script with
 * the other couldn't be saved any more.
 */
export const settleScriptMedia: Settlement = {
  name: 'media of scripts',
  settle(db, agencyId) {
    const scripts = db.all<ScriptRecordRow>(
      `SELECT * FROM scripts s WHERE agency_id = ? AND EXISTS (
         SELECT 1 FROM json_each(IIF(json_valid(media_json), media_json, '[]')) medium
         WHERE medium.value ->> 'vault_item_id' NOT IN (SELECT id FROM vault_items))`,
      [agencyId],
    );
    for (const script of scripts) {
      const creators = script.creator_id === null ? creatorsOf(db, agencyId) : [script.creator_id];
      const media = safeJsonArray(script.media_json).map((item) =>
        isRecord(item) ? withPresentId(db, creators, item) : item,
      );
      save(db, script, media.filter(isRecord));
    }
  },
};

const creatorsOf = (db: Reader, agencyId: number) =>
  db
    .all<{ id: number }>('SELECT id FROM creators WHERE agency_id = ? ORDER BY id', [agencyId])
    .map(({ id }) => id);

/** A medium that no vault has any more stays as it is: saving the script tells what is wrong. */
function withPresentId(db: Reader, creators: readonly number[], item: ScriptMediaItem): ScriptMediaItem {
  const isPresent = db.get('SELECT 1 FROM vault_items WHERE id = ?', [toNullableInt(item.vault_item_id)]);
  if (isPresent) return item;
  for (const creatorId of creators) {
    const found = findVaultItem(db, creatorId, { ...item, vault_item_id: null });
    if (found) return { ...item, vault_item_id: found.id };
  }
  return item;
}

function save(db: Writer, script: ScriptRecordRow, media: ScriptMediaItem[]): void {
  const text = JSON.stringify(media);
  if (text === script.media_json) return;
  const idOf = (item?: ScriptMediaItem) => {
    const id = toNullableInt(item?.vault_item_id);
    return id !== null && db.get('SELECT 1 FROM vault_items WHERE id = ?', [id]) ? id : null;
  };
  db.run('UPDATE scripts SET media_json = ?, vault_item_id = ?, preview_vault_item_id = ? WHERE id = ?', [
    text,
    idOf(media.find((item) => !isPreview(item))),
    idOf(media.find(isPreview)),
    script.id,
  ]);
}
