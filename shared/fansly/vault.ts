/** A creator's vault, as the page reads it and the window stores it. */

/** One medium, as listed in one album. */
export interface VaultItem {
  /** The id in the creator's library, else the file's. */
  fansly_media_id: string;
  account_media_id: string;
  media_id: string;
  custom_filename: string;
  title: string;
  /** Where a preview lies. */
  local_path: string;
  /** The album's name. */
  category: string;
  album_id: string;
  mimetype: string;
  media_type: number | null;
  duration_seconds: number | null;
}

export interface VaultAlbum {
  id: string;
  name: string;
  count: number;
  coverUrl: string;
}

export interface VaultSnapshot {
  albums: VaultAlbum[];
  items: VaultItem[];
  syncedAt: string | null;
}

/** How a page answers for the vault. */
export interface VaultReading extends VaultSnapshot {
  /** This is what there is so far. Who asks again hears more. */
  isReading?: true;
  /** Why this isn't the whole vault. */
  error?: string;
}

/** What is stored of a vault, for a page that needn't read it all again. */
export interface StoredVault {
  /** `fansly_media_id` of the newest media. */
  newestIds: readonly string[];
  /** How many media are stored of the album of all media. */
  count: number;
}
