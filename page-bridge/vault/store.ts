/**
 * The vault as this page knows it, in memory. A big one takes a page seconds to store, so that is done once it has been
 * read whole: then it outlives a reload. What other answers tell of single media is soon told again.
 */
import type { VaultAlbum, VaultSnapshot } from '../../shared/fansly/vault.ts';
import type { PageContext } from '../context.ts';
import { finalizeVaultSnapshot, vaultItemKey, type Vault } from './items.ts';

const STORAGE_KEY = 'dovraVaultSnapshot';

/** A vault that was read whole. */
interface WholeVault extends VaultSnapshot {
  /** When the reading began, in milliseconds. */
  wholeAt: number;
}

export interface VaultStore {
  /** The newest media first. */
  readVaultSnapshot: () => VaultSnapshot;
  readonly albums: ReadonlyMap<string, VaultAlbum>;
  /** Lays what is told now over what was known. */
  add: (told: Vault) => void;
  /** Stores the vault: all that is older than its newest medium is known. */
  keepWhole: (vault: Vault, wholeAt: number) => void;
  /** What was last kept. */
  readWhole: () => WholeVault | null;
}

export function createVaultStore({ clock, storage }: Pick<PageContext, 'clock' | 'storage'>): VaultStore {
  let whole = load();
  let syncedAt = whole?.syncedAt ?? null;
  const albums = new Map(whole?.albums.map((album) => [album.id, album]));
  const items = new Map(whole?.items.map((item) => [vaultItemKey(item), item]));
  let snapshot: VaultSnapshot | null = null;

  function load(): WholeVault | null {
    try {
      const stored = JSON.parse(storage.session.getItem(STORAGE_KEY) ?? '{}') as Partial<WholeVault>;
      const { albums, items, syncedAt = null, wholeAt } = stored;
      if (Array.isArray(albums) && Array.isArray(items) && wholeAt)
        return { albums, items, syncedAt, wholeAt };
    } catch {
      // As good as none.
    }
    return null;
  }

  return {
    albums,
    readVaultSnapshot: () =>
      (snapshot ??= { ...finalizeVaultSnapshot(albums.values(), items.values()), syncedAt }),
    add(told) {
      for (const album of told.albums) albums.set(album.id, album);
      for (const item of told.items) items.set(vaultItemKey(item), item);
      syncedAt = clock.now();
      snapshot = null;
    },
    keepWhole(vault, wholeAt) {
      whole = { albums: vault.albums, items: vault.items, syncedAt, wholeAt };
      try {
        storage.session.setItem(STORAGE_KEY, JSON.stringify(whole));
      } catch {
        // Too big for the storage. This document knows it all the same.
      }
    },
    readWhole: () => whole,
  };
}
