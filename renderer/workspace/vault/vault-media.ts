/** What the window makes of a creator's vault: each medium and each album once, with a name that people can read. */
import type { VaultAlbum } from '../../../shared/fansly/vault.ts';
import { mediaDurationSeconds } from '../scripts/script-media.ts';

/** A row of the service's copy of the vault. */
export interface VaultRow {
  id: number;
  album_id: string | null;
  local_path: string | null;
  fansly_media_id: string | null;
  account_media_id: string | null;
  media_id: string | null;
  custom_filename: string | null;
  title: string;
  mimetype: string | null;
  media_type: number | null;
  duration_seconds: number | null;
}

/** As far as a medium's kind and name hang on it; vault rows and scripts' media both fit. */
export interface NamedMedium {
  title?: string | null;
  custom_filename?: string | null;
  path?: string | null;
  local_path?: string | null;
  mimetype?: string | null;
  media_type?: number | null;
}

export type MediaKind = 'video' | 'image';

export function vaultMediaKind(medium: NamedMedium): MediaKind {
  const names = [medium.title, medium.path || medium.local_path];
  const isVideo =
    /^video\//i.test(medium.mimetype ?? '') ||
    names.some((name) => /\.(mp4|mov|webm|m4v|mkv)(\?|$)/i.test(name ?? '')) ||
    Number(medium.media_type) === 2;
  return isVideo ? 'video' : 'image';
}

/** Fansly names files that nobody named by a number or a UUID. */
const machineMade = /^(-?\d{12,}|[0-9a-f]{8}-[0-9a-f-]{27,})(\.[a-z0-9]+)?$/i;

export function vaultMediaTitle(medium: NamedMedium): string {
  const name = medium.custom_filename?.trim() || medium.title?.trim() || '';
  if (name && !machineMade.test(name)) return name;
  return vaultMediaKind(medium) === 'video' ? 'Video from Vault' : 'Image from Vault';
}

/** "1:15"; empty when the length is unknown. */
export function formatMediaDuration(medium: object): string {
  const seconds = mediaDurationSeconds(medium);
  return seconds ? `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, '0')}` : '';
}

/** A medium lies in several albums. Of its rows the one that can be shown and named stays. */
export function dedupeVaultItems<Item extends Partial<VaultRow>>(items: readonly Item[] = []): Item[] {
  const kept = new Map<string, Item>();
  for (const item of items) {
    const key = String(item.fansly_media_id || item.account_media_id || item.media_id || item.id || '');
    if (!key) continue;
    const held = kept.get(key);
    const isBetter =
      !held || (!held.local_path && item.local_path) || (!held.custom_filename && item.custom_filename);
    if (isBetter) kept.set(key, item);
  }
  return [...kept.values()];
}

const leading = ['All', 'Posts', 'Messages'];
const rank = ({ name }: VaultAlbum) => (leading.includes(name) ? leading.indexOf(name) : leading.length);

/** One album for each name. Fansly's own number takes the place of a stand-in. */
export function dedupeVaultAlbums(albums: readonly VaultAlbum[]): VaultAlbum[] {
  const kept = new Map<string, VaultAlbum>();
  for (const album of albums) {
    const key = album.name || album.id || 'All';
    const held = kept.get(key);
    if (!held || (/^\d+$/.test(album.id) && album.id.length > held.id.length)) kept.set(key, album);
  }
  return [...kept.values()].sort((a, b) => rank(a) - rank(b) || a.name.localeCompare(b.name));
}

/** What an album shows. One that no medium names, such as Fansly's own "All", holds them all. */
export function mediaOfAlbum(items: readonly VaultRow[], albums: readonly VaultAlbum[], albumId: string) {
  const inAlbum = albums.some(({ id }) => id === albumId)
    ? items.filter(({ album_id }) => album_id === albumId)
    : [];
  return dedupeVaultItems(inAlbum.length ? inAlbum : items);
}
