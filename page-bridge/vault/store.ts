/** The vault as this page knows it. It outlives a reload, and lives on in memory where it is too big for that. */
import type { VaultSnapshot } from '../../shared/fansly/vault.ts';
import type { PageContext } from '../context.ts';

const STORAGE_KEY = 'dovraVaultSnapshot';

export interface VaultStore {
  readVaultSnapshot: () => VaultSnapshot;
  writeVaultSnapshot: (snapshot: Partial<Pick<VaultSnapshot, 'albums' | 'items'>>) => void;
  clearVaultSnapshot: () => void;
}

const empty = (): VaultSnapshot => ({ albums: [], items: [], syncedAt: null });

export function createVaultStore({ clock, storage }: Pick<PageContext, 'clock' | 'storage'>): VaultStore {
  let current: VaultSnapshot | null = null;

  function load(): VaultSnapshot {
    try {
      const stored = JSON.parse(storage.session.getItem(STORAGE_KEY) ?? '{}') as Partial<VaultSnapshot>;
      if (Array.isArray(stored.albums) && Array.isArray(stored.items)) return { ...empty(), ...stored };
    } catch {
      // As good as none.
    }
    return empty();
  }

  return {
    readVaultSnapshot: () => (current ??= load()),
    writeVaultSnapshot({ albums = [], items = [] }) {
      current = { albums, items, syncedAt: clock.now() };
      try {
        storage.session.setItem(STORAGE_KEY, JSON.stringify(current));
      } catch {
        forget();
      }
    },
    clearVaultSnapshot() {
      current = empty();
      forget();
    },
  };

  /** An older vault must not come back with the next load. */
  function forget() {
    try {
      storage.session.removeItem(STORAGE_KEY);
    } catch {
      // A page without storage keeps nothing anyway.
    }
  }
}
