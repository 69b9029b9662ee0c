/*
 * Holds one creator's vault in a store and fills it from two sources: pages of the service's copy,
 * appended as they arrive, and a sync with Fansly, which replaces the lot. Both run asynchronously
 * and write to the same state, so they share a generation counter. Each run remembers the number
 * it started with and drops its result when the counter has moved on. Opening reads from the
 * stored cursor, and closing makes whatever is under way stale.
 */
import { createStore, type StoreApi } from 'zustand/vanilla';
import type { StoredVault, VaultAlbum } from '../../../shared/fansly/vault.ts';
import type { AppWindow } from '../../shell/app-window.ts';
import type { TextKey } from '../../shell/texts/dictionary/index.ts';
import { syncCreatorVault, type VaultSync } from './sync-vault.ts';
import { dedupeVaultAlbums, mediaOfAlbum, type VaultRow } from './vault-media.ts';

/**
 * Bounds what one opening reads. If the vault goes on after that, nextCursor stays set and the
 * next page can still be asked for singly.
 */
const maxPages = 100;

export interface VaultState {
  items: VaultRow[];
  albums: VaultAlbum[];
  /** Empty until there are albums. */
  albumId: string;
  /** A text that may hold `{count}`. */
  status: { key: TextKey; count?: number } | null;
  loading: boolean;
  syncing: boolean;
  /** Where the rest of the service's copy begins. */
  nextCursor: string | null;
}

/** One creator's vault, as the picker shows it: the service's copy first, and Fansly's own on request. */
export interface VaultLibrary {
  state: StoreApi<VaultState>;
  open(): Promise<void>;
  loadNextVaultPage(): Promise<void>;
  syncVaultFromFansly(): Promise<void>;
  chooseAlbum: (id: string) => void;
  close(): void;
}

interface VaultPage {
  items: VaultRow[];
  albums?: VaultAlbum[];
  pagination?: { nextCursor: string | null };
}

export function createVaultLibrary(app: AppWindow, creatorId: number): VaultLibrary {
  const state = createStore<VaultState>(() => ({
    items: [],
    albums: [],
    albumId: '',
    status: null,
    loading: false,
    syncing: false,
    nextCursor: null,
  }));
  /** Raised by whatever makes a load's result old. */
  let generation = 0;

  async function readPage(cursor: string | null): Promise<VaultPage> {
    const from = cursor ? `&cursor=${encodeURIComponent(cursor)}` : '';
    const response = await app.service.send(`/api/vault?creatorId=${creatorId}${from}`);
    const page = (await response.json()) as VaultPage;
    // A refusal and a body without a list both throw, so that loadPages turns either into the
    // failed status instead of merging nonsense.
    if (!response.ok || !Array.isArray(page.items)) throw new Error('Vault page refused');
    return page;
  }

  // Adds a page to what is shown. A page may leave out its albums, and then the known ones stay;
  // the album already chosen is kept, and only an empty choice falls to the first album.
  function take({ items, albums, pagination }: VaultPage) {
    state.setState((shown) => {
      const merged = Array.isArray(albums) ? dedupeVaultAlbums([...shown.albums, ...albums]) : shown.albums;
      return {
        items: mergeById(shown.items, items),
        albums: merged,
        albumId: shown.albumId || firstAlbum(merged),
        nextCursor: pagination?.nextCursor ?? null,
      };
    });
  }

  /** Shows each page as it comes: the first is there at once, however large the vault is. */
  async function loadPages(pages: number) {
    // Starts from the stored cursor, null at first, and follows it page by page. With 250 rows in
    // pages of 100 that makes three requests, the last of which returns no cursor and ends the
    // loop.
    const mine = generation;
    state.setState({ loading: true });
    try {
      let cursor = state.getState().nextCursor;
      for (let count = 0; count < pages; count++) {
        const page = await readPage(cursor);
        // Checked after the wait and before the merge; otherwise a late page would mix old rows
        // into what a sync has just put there.
        if (mine !== generation) return;
        take(page);
        cursor = state.getState().nextCursor;
        if (!cursor) break;
      }
      if (!state.getState().items.length) state.setState({ status: { key: 'scriptVaultNoCache' } });
    } catch {
      if (mine === generation) state.setState({ status: { key: 'scriptVaultLoadFailed' } });
    } finally {
      // A stale run must leave the flag alone, since it may by now belong to a newer load.
      if (mine === generation) state.setState({ loading: false });
    }
  }

  return {
    state,
    open: () => loadPages(maxPages),
    async loadNextVaultPage() {
      const { loading, nextCursor } = state.getState();
      if (!loading && nextCursor) await loadPages(1);
    },
    async syncVaultFromFansly() {
      if (state.getState().syncing) return;
      // Makes any page load under way stale, and marks this sync so that closing, which raises the
      // number again, discards it too.
      const mine = ++generation;
      const { items, albums, albumId } = state.getState();
      // Counted as the user sees it, by album and without duplicates, and before the wait, because
      // the status speaks of what was on show when the sync began.
      const shownCount = mediaOfAlbum(items, albums, albumId).length;
      // Loading is cleared here because the load just made stale will no longer do it itself.
      state.setState({ syncing: true, loading: false, status: { key: 'scriptVaultLoading' } });
      const result = await syncCreatorVault(app, creatorId, storedVault(items, albums)).catch(() => null);
      if (mine !== generation) return;
      // An empty or failed result leaves items, albums and cursor as they were, so a bad sync
      // costs nothing that was on show.
      if (result?.ok && (result.items.length || result.albums.length)) {
        const synced = dedupeVaultAlbums(result.albums);
        state.setState({
          items: result.items,
          albums: synced,
          albumId: synced.some(({ id }) => id === albumId) ? albumId : firstAlbum(synced),
          nextCursor: null,
        });
      }
      state.setState({ syncing: false, status: syncStatus(result, shownCount) });
    },
    chooseAlbum: (albumId) => state.setState({ albumId }),
    // Cancels no request; it only makes the results of those under way count for nothing.
    close: () => void generation++,
  };
}

/** So that Fansly is only asked for what was uploaded since. */
const storedVault = (items: readonly VaultRow[], albums: readonly VaultAlbum[]): StoredVault => ({
  newestIds: items.slice(0, 200).flatMap(({ fansly_media_id }) => fansly_media_id ?? []),
  count: albums.find(({ name }) => name === 'All')?.count ?? 0,
});

/**
 * The order of the cases matters. New media win, then the fact that older ones are still on show,
 * and only with nothing to show is the cause named. A failed sync over 250 shown media thus
 * reports 250 from the copy, not a failure.
 */
function syncStatus(result: VaultSync | null, shownCount: number): VaultState['status'] {
  if (result?.ok && result.items.length)
    return result.isWhole ? null : { key: 'scriptVaultIncomplete', count: result.items.length };
  if (shownCount) return { key: 'scriptVaultSyncUsingCache', count: shownCount };
  if (!result) return { key: 'scriptVaultSyncFailed' };
  const isSignedOut = !result.ok && result.reason === 'empty_vault';
  return { key: isSignedOut ? 'scriptVaultLoginRequired' : 'scriptVaultEmpty' };
}

const firstAlbum = (albums: VaultAlbum[]) =>
  (albums.find(({ name }) => name === 'All') ?? albums[0])?.id ?? '';

/**
 * A row read again replaces the known one but keeps its place, because a Map holds a key where it
 * was first set. Rows 1 and 2 merged with 2 and 3 give 1, 2, 3.
 */
function mergeById(known: VaultRow[], read: VaultRow[]): VaultRow[] {
  if (!known.length) return read;
  const rows = new Map(known.map((row) => [row.id, row]));
  for (const row of read) rows.set(row.id, row);
  return [...rows.values()];
}
