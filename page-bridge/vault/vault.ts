/**
 * The creator's vault: read from Fansly on request, and kept for what is sent from this page. A reading begins with the
 * newest medium and ends at the first known one. A vault of thousands takes minutes, so all but the first pages of a
 * reading give way to whatever else is asked of Fansly.
 */
import type { StoredVault, VaultReading } from '../../shared/fansly/vault.ts';
import { sleepMs, type PageContext } from '../context.ts';
import type { Gateway } from '../gateway/gateway.ts';
import { joinRunning } from '../join-running.ts';
import { createVaultFeed, type IngestVaultApi } from './feed.ts';
import type { Vault as VaultContents } from './items.ts';
import { readLibrary, type KnownMedia } from './library.ts';
import { createVaultRead, type ReadFailure, type Reading } from './read.ts';
import { createVaultStore, type VaultStore } from './store.ts';

/** The shell waits 45 s for an answer, and a big vault takes minutes. */
const REPORT_MS = 30_000;
/** The addresses of previews end after a while, and names change. */
const RENEWED_AFTER_MS = 6 * 3_600_000;
const INCOMPLETE = 'vault_incomplete';

export interface VaultSyncAnswer extends VaultReading {
  source?: 'fansly_all';
  failures?: ReadFailure[];
  /** Fansly told nothing this time; this is what was known before. */
  stale?: true;
}

export interface Vault {
  readVaultSnapshot: VaultStore['readVaultSnapshot'];
  ingestVaultApi: IngestVaultApi;
  /** Who asks during a reading gets its result. `stored` counts as known where this page has read nothing itself. */
  syncVaultLibraryNow: (stored?: StoredVault) => Promise<VaultSyncAnswer>;
  /** The same, or in good time what has been read so far. */
  reportVault: (stored?: StoredVault) => Promise<VaultSyncAnswer>;
}

interface VaultNeeds extends Pick<PageContext, 'clock' | 'storage' | 'site'> {
  gateway: Pick<Gateway, 'dovraFanslyFetch' | 'readFanslyApiHeaders'>;
}

export function createVault({ clock, storage, site, gateway }: VaultNeeds): Vault {
  const store = createVaultStore({ clock, storage });
  const { readVaultSnapshot } = store;
  const ingestVaultApi = createVaultFeed(store);
  const createRead = createVaultRead({ site, gateway, ingestVaultApi });

  /** The albums' own lists. What else was told of single media stands in them too. */
  function listedVault(): VaultContents {
    const { albums, items } = readVaultSnapshot();
    const listed = items.filter(({ album_id }) => store.albums.has(album_id));
    return { albums, items: listed.length > 0 ? listed : items };
  }

  async function read(reading: Reading, known?: KnownMedia) {
    const startedAt = clock.millis();
    const source = await readLibrary(createRead(reading), known);
    const wholeAt = known ? store.readWhole()?.wholeAt : startedAt;
    const vault = listedVault();
    if (wholeAt && !reading.hasGap && vault.items.length > 0) store.keepWhole(vault, wholeAt);
    return source;
  }

  const syncVaultLibraryNow = joinRunning(async (stored?: StoredVault): Promise<VaultSyncAnswer> => {
    const reading: Reading = { failures: [], answers: 0, hasGap: false };
    const source = await read(reading, knownMedia(store.readWhole(), stored));
    renewWhenOld();

    const { syncedAt } = readVaultSnapshot();
    const vault = { ...listedVault(), syncedAt };
    const failures = reading.failures.slice(0, 8);
    const isKnown = vault.items.length > 0 || vault.albums.length > 0;
    if (reading.answers === 0 && isKnown) return { ...vault, stale: true, error: INCOMPLETE, failures };
    return {
      ...vault,
      ...(source && { source }),
      ...(reading.hasGap && vault.items.length > 0 && { error: INCOMPLETE }),
      failures,
    };
  });

  /** Nobody waits for it: the next reading tells what it has found. */
  const renew = joinRunning(() => read({ failures: [], answers: 0, hasGap: false, isForLater: true }));

  function renewWhenOld() {
    const { wholeAt = 0 } = store.readWhole() ?? {};
    if (clock.millis() - wholeAt >= RENEWED_AFTER_MS && readVaultSnapshot().items.length > 0) void renew();
  }

  function reportVault(stored?: StoredVault) {
    const soFar = async (): Promise<VaultSyncAnswer> => {
      await sleepMs(clock, REPORT_MS);
      return { ...listedVault(), syncedAt: readVaultSnapshot().syncedAt, isReading: true };
    };
    return Promise.race([syncVaultLibraryNow(stored), soFar()]);
  }

  return { readVaultSnapshot, ingestVaultApi, syncVaultLibraryNow, reportVault };
}

function knownMedia(whole: VaultContents | null, stored?: StoredVault): KnownMedia | undefined {
  if (whole) return { ids: new Set(whole.items.map((item) => item.fansly_media_id)), count: Infinity };
  return stored && stored.count > 0 ? { ids: new Set(stored.newestIds), count: stored.count } : undefined;
}
