/** The creator's vault: read from Fansly on request, and kept for what is sent from this page. */
import { firstText, recordOf, recordsOf, type FanslyRecord } from '../../shared/fansly/records.ts';
import type { VaultReading, VaultSnapshot } from '../../shared/fansly/vault.ts';
import { sleepMs, type PageContext } from '../context.ts';
import type { Gateway } from '../gateway/gateway.ts';
import { joinRunning } from '../join-running.ts';
import { createVaultFeed, type IngestVaultApi } from './feed.ts';
import { albumIdOf, mergeVaults, vaultAlbumTypeName } from './items.ts';
import { createVaultStore, type VaultStore } from './store.ts';

const PASSIVE_WAIT_MS = 6_000;
const STABLE_MS = 1_000;
const LOOK_MS = 250;
/** Within this time a vault that was read whole needs no second reading. */
const FRESH_MS = 5 * 60_000;
/** Far beyond any vault; it only ends a reading that Fansly would never end. */
const MAX_PAGES = 1_000;
/** The shell waits 45 s for an answer, and a big vault takes minutes. */
const REPORT_MS = 30_000;
const ALL_MEDIA_TYPE = 38_000;
const INCOMPLETE = 'vault_incomplete';

interface ReadFailure {
  url: string;
  status?: number;
  error?: unknown;
}

export interface VaultSyncAnswer extends VaultReading {
  source?: 'fansly_page' | 'fansly_all';
  failures?: ReadFailure[];
  /** Fansly told nothing this time; this is what was known before. */
  stale?: true;
}

export interface Vault {
  readVaultSnapshot: VaultStore['readVaultSnapshot'];
  ingestVaultApi: IngestVaultApi;
  /** Who asks during a reading gets its result. */
  syncVaultLibraryNow: () => Promise<VaultSyncAnswer>;
  /** The same, or in good time what has been read so far. */
  reportVault: () => Promise<VaultSyncAnswer>;
}

interface VaultNeeds extends Pick<PageContext, 'clock' | 'storage' | 'site'> {
  gateway: Pick<Gateway, 'dovraFanslyFetch' | 'readFanslyApiHeaders'>;
}

/** How a reading went so far. */
interface Reading {
  failures: ReadFailure[];
  /** Something was answered at none of its addresses. */
  hasGap: boolean;
}

type Read = (...paths: string[]) => Promise<unknown>;

export function createVault({ clock, storage, site, gateway }: VaultNeeds): Vault {
  const store = createVaultStore({ clock, storage });
  const { readVaultSnapshot, writeVaultSnapshot, clearVaultSnapshot } = store;
  const ingestVaultApi = createVaultFeed(store);
  /** When this page has begun to read the whole vault; 0 after a load, which may have cut a reading off, or with gaps. */
  let readWholeAt = 0;

  /** Other requests add to the snapshot now and then, which makes it no fresher. */
  const isFresh = () => clock.millis() - readWholeAt < FRESH_MS;

  /** A snapshot that has stopped to grow, if there is one in time. */
  async function waitForPassiveVaultSnapshot(): Promise<VaultSnapshot | null> {
    const deadline = clock.millis() + PASSIVE_WAIT_MS;
    let signature = '';
    let since = 0;
    while (clock.millis() < deadline) {
      const snapshot = readVaultSnapshot();
      const { albums, items } = snapshot;
      const now = albums.length && items.length && isFresh() ? `${albums.length}:${items.length}` : '';
      if (now !== signature) since = clock.millis();
      else if (now && clock.millis() - since >= STABLE_MS) return snapshot;
      signature = now;
      await sleepMs(clock, LOOK_MS);
    }
    return null;
  }

  const syncVaultLibraryNow = joinRunning(async (): Promise<VaultSyncAnswer> => {
    const previous = readVaultSnapshot();
    const known = await waitForPassiveVaultSnapshot();
    if (known) return { ...known, source: 'fansly_page' };

    const startedAt = clock.millis();
    const reading: Reading = { failures: [], hasGap: false };
    clearVaultSnapshot();
    const source = await readVault(createRead(reading));
    readWholeAt = reading.hasGap ? 0 : startedAt;

    const failures = reading.failures.slice(0, 8);
    const found = readVaultSnapshot();
    if (!found.items.length && !found.albums.length && (previous.items.length || previous.albums.length)) {
      writeVaultSnapshot(previous);
      return { ...previous, stale: true, error: INCOMPLETE, failures };
    }
    const isCut = reading.hasGap && found.items.length > 0;
    // What Fansly has not told this time is likely still there.
    if (isCut) writeVaultSnapshot(mergeVaults(previous, found));
    return {
      ...readVaultSnapshot(),
      ...(source && { source }),
      ...(isCut && { error: INCOMPLETE }),
      failures,
    };
  });

  function reportVault() {
    const soFar = async (): Promise<VaultSyncAnswer> => {
      await sleepMs(clock, REPORT_MS);
      return { ...readVaultSnapshot(), isReading: true };
    };
    return Promise.race([syncVaultLibraryNow(), soFar()]);
  }

  /** Answers with the first address that works, and keeps what it tells. */
  function createRead(reading: Reading): Read {
    const { failures } = reading;
    const headers = gateway.readFanslyApiHeaders();
    return async (...paths) => {
      for (const path of paths) {
        const url = `${site.apiOrigin}/api/v1${path}`;
        try {
          const response = await gateway.dovraFanslyFetch(url, {
            headers,
            credentials: 'include',
            cache: 'no-store',
            dovraPriority: 'interactive',
            dovraTimeoutMs: 10_000,
          });
          const { status } = response;
          if (!response.ok) {
            failures.push({ url, status });
            continue;
          }
          const answer = recordOf(await response.json());
          if (answer.success && answer.response) {
            ingestVaultApi(new URL(url), answer);
            return answer.response;
          }
          failures.push({ url, status, error: answer.error || 'invalid_response' });
        } catch (error) {
          failures.push({ url, error: (error as Error).message || 'fetch_failed' });
        }
      }
      reading.hasGap = true;
      return null;
    };
  }

  /** The album of all media is enough. Only without it the others are read. */
  async function readVault(read: Read): Promise<'fansly_all' | null> {
    const answer = await read('/vault/albums?ngsw-bypass=true', '/vault/albumsnew?ngsw-bypass=true');
    const albums = recordsOf(Array.isArray(answer) ? answer : recordOf(answer).albums);
    const isAll = (album: FanslyRecord) =>
      vaultAlbumTypeName(album).toLowerCase() === 'all' || Number(album.type) === ALL_MEDIA_TYPE;
    const all = albums.find(isAll);
    if (all) {
      const id = albumIdOf(all);
      await (id ? readAlbum(read, id) : readType(read, Number(all.type) || ALL_MEDIA_TYPE));
      if (readVaultSnapshot().items.length) return 'fansly_all';
    }
    const others = albums.filter((album) => album !== all);
    await Promise.all(
      others
        .map(albumIdOf)
        .filter(Boolean)
        .map((id) => readAlbum(read, id)),
    );
    const types = others.filter((album) => !albumIdOf(album)).map(({ type }) => Number(type));
    await Promise.all([...new Set(types)].filter((type) => type > 0).map((type) => readType(read, type)));
    return null;
  }

  return { readVaultSnapshot, ingestVaultApi, syncVaultLibraryNow, reportVault };
}

const readAlbum = (read: Read, albumId: string) =>
  readPages((before) => {
    const query = `albumId=${encodeURIComponent(albumId)}&before=${before}&after=0&ngsw-bypass=true`;
    return read(`/media/vaultnew?${query}&mediaType=&search=`, `/media/vault?${query}`);
  });

const readType = (read: Read, type: number) =>
  readPages((before) => {
    const query = `type=${type}&before=${before}&after=0&ngsw-bypass=true`;
    return read(`/media/vaultnew?${query}`, `/media/vault?${query}`);
  });

async function readPages(readPage: (before: string) => Promise<unknown>): Promise<void> {
  let before = '0';
  for (let page = 0; page < MAX_PAGES; page++) {
    const answer = await readPage(before);
    const last = recordsOf(Array.isArray(answer) ? answer : recordOf(answer).albumMedia).at(-1);
    const next = firstText(last?.id);
    if (!next || next === before) return;
    before = next;
  }
}
