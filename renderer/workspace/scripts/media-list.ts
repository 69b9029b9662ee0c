/** A script's list of media as it is put together. One medium may be in it twice: sold, and as a free preview. */
import type { ScriptMediaItem } from '../../../shared/scripts.ts';
import { toScriptMediaItem, type MediaRole } from './script-media.ts';

type Ids = Pick<ScriptMediaItem, 'vault_item_id' | 'account_media_id' | 'fansly_media_id' | 'media_id'>;

const scriptMediaId = (item: Ids): string =>
  String(item.vault_item_id || item.account_media_id || item.fansly_media_id || item.media_id || '');

export const scriptMediaKey = (item: Ids & { role: MediaRole }): string =>
  `${item.role}:${scriptMediaId(item)}`;

export function mergeScriptMedia(
  list: readonly ScriptMediaItem[],
  picked: readonly object[],
  role: MediaRole,
): ScriptMediaItem[] {
  const merged = [...list];
  const keys = new Set(list.map(scriptMediaKey));
  for (const medium of picked) {
    const item = toScriptMediaItem(medium, role);
    const key = scriptMediaKey(item);
    if (!scriptMediaId(item) || keys.has(key)) continue;
    keys.add(key);
    merged.push(item);
  }
  return merged;
}

export function removeScriptMedia(
  list: readonly ScriptMediaItem[],
  item: ScriptMediaItem,
): ScriptMediaItem[] {
  const others = list.filter((other) => scriptMediaKey(other) !== scriptMediaKey(item));
  return others.length < list.length
    ? others
    : list.filter((other) => scriptMediaId(other) !== scriptMediaId(item));
}

/** The vault's rows by which older readers of a script know its media. */
export function firstVaultIds(media: readonly ScriptMediaItem[]) {
  const first = (wanted: MediaRole) => media.find(({ role }) => role === wanted)?.vault_item_id ?? null;
  return { vault_item_id: first('paid'), preview_vault_item_id: first('preview') };
}
