import type { StoredVault, VaultAlbum, VaultItem } from '../../../shared/fansly/vault.ts';
import type { AppWindow } from '../../shell/app-window.ts';
import { act } from '../../shell/data/service.ts';
import { partitionOf } from '../pages/partition.ts';
import type { VaultRow } from './vault-media.ts';

export type VaultSync =
  | { ok: true; albums: VaultAlbum[]; items: VaultRow[]; isWhole: boolean }
  | { ok: false; reason: string; error: string | null };

/** The service takes 1 MB in a body; this leaves room for what stands around the media. */
const maxBytes = 900_000;

/** Reads the vault in the creator's Fansly session and has the service keep it. */
export async function syncCreatorVault(
  app: AppWindow,
  creatorId: number | null,
  stored?: StoredVault,
): Promise<VaultSync> {
  const { environment, service } = app;
  const { syncFanslyVault } = environment.bridge;
  if (!creatorId || !syncFanslyVault) return { ok: false, reason: 'desktop_only', error: null };

  const read = await syncFanslyVault({ creatorId, partition: partitionOf(app, creatorId), stored });
  const albums = listOf<VaultAlbum>(read.albums);
  const items = listOf<VaultItem>(read.items);
  if (!albums.length && !items.length) {
    const error = typeof read.error === 'string' ? read.error : null;
    return { ok: false, reason: read.reason || 'empty_vault', error };
  }

  const batches = inBatches(items, maxBytes - sizeOf(albums));
  const last = batches.pop() ?? [];
  const store = (body: { albums: VaultAlbum[]; items: VaultItem[] }) =>
    act<{ ok: true; albums: VaultAlbum[]; items: VaultRow[] }>(
      service,
      '/api/vault/sync',
      { method: 'POST', body: { creatorId, ...body } },
      'Vault sync failed',
    );
  for (const batch of batches) await store({ albums: [], items: batch });
  // Each answer tells of the whole vault, so the last one counts.
  return { ...(await store({ albums, items: last })), isWhole: !read.error };
}

const listOf = <Item>(value: unknown) => (Array.isArray(value) ? (value as Item[]) : []);

const encoder = new TextEncoder();
const sizeOf = (value: unknown) => encoder.encode(JSON.stringify(value)).length;

/** Splits a list so that the JSON text of each part stays within the size. */
function inBatches<Item>(items: readonly Item[], bytes: number): Item[][] {
  const batches: Item[][] = [];
  let room = 0;
  for (const item of items) {
    const size = sizeOf(item) + 1;
    if (size > room) {
      batches.push([]);
      room = bytes;
    }
    batches.at(-1)!.push(item);
    room -= size;
  }
  return batches;
}
