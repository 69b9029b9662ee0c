/*
 * Copies creators from an older database file into the current one and records which session
 * partition each of them moves from and to. The entry function checks cheap conditions first, then
 * finds the same member in both databases by address. The inserts and the writing of the manifest
 * share one transaction, so a failed write undoes the inserts. Errors end as a warning in the log
 * and do not reach the caller.
 */
import { existsSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import {
  legacyDatabasePath,
  sessionManifestName,
  type SessionManifest,
} from '../../shared/legacy-profile.ts';
import type { Clock } from '../base/clock.ts';
import { errorMessage } from '../base/errors.ts';
import type { Log } from '../base/log.ts';
import { openDatabase, type Reader, type Store } from './database.ts';
import type { CreatorRow } from './rows.ts';

/**
 * A user's address with one of the agencies the user belongs to. It is read from both databases:
 * the current one tells where creators go, the older one where they come from.
 */
interface Member {
  email: string;
  agency_id: number;
  session_namespace: string | null;
}

/**
 * Takes the creators of an older development database over into an agency that has none yet, together with their
 * Fansly sign-ins. Whatever goes wrong leaves everything as it was, and the next start tries again.
 */
export function migrateLegacyCreatorConnection(
  db: Store,
  { clock, log, home }: { clock: Clock; log: Log; home?: string },
): void {
  const path = home && legacyDatabasePath(home);
  // A database in memory has no folder for the manifest, and a file must not be imported into
  // itself. Both paths are resolved first, so that two spellings of one path count as equal.
  if (!path || db.path === ':memory:' || resolve(path) === resolve(db.path) || !existsSync(path)) return;
  let legacy: Store | undefined;
  try {
    const member = activeMember(db);
    // A creator of any status counts, so after one successful import later starts stop here.
    if (!member || db.get('SELECT 1 FROM creators WHERE agency_id = ? LIMIT 1', [member.agency_id])) return;
    legacy = openDatabase(path, { readonly: true });
    // Ids may differ between the two databases, so the address links them.
    const before = activeMember(legacy, member.email);
    if (!before) return;
    // The rows are typed as partial, and importCreator fills in for missing values. IS NOT keeps
    // rows whose status is NULL, which <> would drop.
    const creators = legacy.all<Partial<CreatorRow> & { id: number }>(
      `SELECT * FROM creators WHERE agency_id = ? AND status IS NOT 'inactive' ORDER BY id`,
      [before.agency_id],
    );
    const count = importCreators(db, clock, member, before, creators);
    if (count) log.info(`[dovra] restored ${count} legacy creator connection(s) for ${member.email}`);
  } catch (error) {
    log.warn(`[dovra] legacy creator migration skipped: ${errorMessage(error)}`);
  } finally {
    // Also runs after the early returns, when legacy may still be undefined.
    legacy?.close();
  }
}

/** The first user with an active membership, or the one with that address. */
const activeMember = (db: Reader, email: string | null = null): Member | undefined =>
  db.get<Member>(
    `SELECT users.email, agencies.id AS agency_id, agencies.session_namespace
     FROM users
     JOIN agency_memberships membership ON membership.user_id = users.id AND membership.status = 'active'
     JOIN agencies ON agencies.id = membership.agency_id
     WHERE @email IS NULL OR lower(users.email) = lower(@email)
     ORDER BY users.id, agencies.id LIMIT 1`,
    { email },
  );

function importCreators(
  db: Store,
  clock: Clock,
  member: Member,
  before: Member,
  creators: (Partial<CreatorRow> & { id: number })[],
): number {
  const manifest = join(dirname(db.path), sessionManifestName);
  // The manifest is a file, so a rollback does not remove it. The flag marks one that this run has
  // put in place, as when the commit fails after the rename; an earlier manifest is left alone if
  // this run fails before that.
  let written = false;
  try {
    return db.transaction(() => {
      // A creator for whom no id comes back is left out of both the manifest and the count.
      const migrations = creators.flatMap((creator) => {
        const creatorId = importCreator(db, clock, member.agency_id, creator);
        return creatorId === undefined
          ? []
          : [{ creatorId, from: partition(before, creator.id), to: partition(member, creatorId) }];
      });
      if (migrations.length) {
        // Once the creators are stored, no later start imports them again: the manifest has to be there first.
        writeManifest(manifest, { version: 1, createdAt: clock.now(), migrations });
        written = true;
      }
      return migrations.length;
    });
  } catch (error) {
    if (written) rmSync(manifest, { force: true });
    throw error;
  }
}

function importCreator(
  db: Store,
  clock: Clock,
  agencyId: number,
  creator: Partial<CreatorRow>,
): number | undefined {
  // Here || also replaces empty text, while ?? below gives way to null and undefined alone:
  // is_visible 0 stays 0, but an empty status becomes 'active'.
  const platform = creator.platform || 'fansly';
  db.run(
    `INSERT OR IGNORE INTO creators (agency_id, platform, platform_creator_id, handle, display_name, avatar_url,
       profile_url, gender, is_visible, status, connection_status, connection_source, last_sync_at, created_at,
       updated_at)
     VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
    [
      agencyId,
      platform,
      creator.platform_creator_id ?? null,
      creator.handle ?? null,
      creator.display_name ?? null,
      creator.avatar_url ?? null,
      creator.profile_url ?? null,
      creator.gender || 'female',
      creator.is_visible ?? 1,
      creator.status || 'active',
      creator.connection_status || 'connected',
      creator.connection_source || 'webview',
      creator.last_sync_at ?? null,
      creator.created_at || clock.now(),
      clock.now(),
    ],
  );
  // Looks the id up by its key, because an ignored insert gives no new one. A missing
  // platform_creator_id is compared as NULL, which equals nothing, so the result is undefined.
  return db.value<number>(
    'SELECT id FROM creators WHERE agency_id = ? AND platform = ? AND platform_creator_id = ?',
    [agencyId, platform, creator.platform_creator_id ?? null],
  );
}

/** The Fansly session partition of a creator, as the desktop shell names it. */
const partition = (member: Member, creatorId: number) =>
  `persist:fansly-crm-${member.session_namespace || 'local'}-creator-${creatorId}`;

/** Written aside and then renamed, so that the shell never reads half a file. */
function writeManifest(path: string, manifest: SessionManifest): void {
  const unfinished = `${path}.part`;
  // The mode takes effect when a file is created, so a leftover from an interrupted run has to go
  // first.
  rmSync(unfinished, { force: true });
  // The flush brings the content to disk before the rename makes it visible under its final name.
  writeFileSync(unfinished, JSON.stringify(manifest, null, 2), { mode: 0o600, flush: true });
  renameSync(unfinished, path);
}
