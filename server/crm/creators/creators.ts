import { parseInstant } from '../../base/clock.ts';
import { CodedError } from '../../base/errors.ts';
import { type JsonObject, isRecord, toNullableInt } from '../../base/values.ts';
import { requireValidAgencyId } from '../../store/agencies.ts';
import type { Reader, Writer } from '../../store/database.ts';
import { grossRevenue } from '../../store/running-totals.ts';
import { ensureDefaultCreator, PLACEHOLDER_CREATOR_ID } from '../../store/defaults.ts';
import type { CreatorRow } from '../../store/rows.ts';
import { normalizeCreator, normalizeCrmAvatarUrl } from './creators-input.ts';

/** A creator as the app's lists show it. */
export interface CreatorWithStats extends CreatorRow {
  fan_count: number;
  verified_revenue_cents: number;
  employee_count: number;
  connection_health: string;
}

/** The row as it may be shown: an avatar only where it was uploaded. */
export function sanitizeCreatorRow<Row extends CreatorRow>(row: Row): Row {
  const isOwn = Number(row.crm_avatar_agency_id) === Number(row.agency_id);
  return { ...row, avatar_url: isOwn ? normalizeCrmAvatarUrl(row.avatar_url) : null };
}

/** Creates the creator that the input identifies within the agency, or brings it up to date. */
export function upsertCreator(db: Writer, input: JsonObject, agencyId: unknown, now: string): CreatorRow {
  const agency = requireValidAgencyId(db, agencyId);
  const { connectionStatus, connectionSource, isVisible, source, ...creator } = normalizeCreator(input);
  const isExtension = source === 'extension';
  const params = {
    ...creator,
    isVisible,
    isExtension,
    agency,
    avatarAgency: creator.avatarUrl ? agency : null,
    now,
  };
  const find = () =>
    db.get<CreatorRow>(
      `SELECT * FROM creators
       WHERE agency_id = @agency AND platform = @platform AND platform_creator_id = @platformCreatorId`,
      params,
    );
  if (find()) {
    // An extension sees the Fansly page, not the avatar chosen here; what it does prove is a working session.
    db.run(
      `UPDATE creators SET
         handle = COALESCE(@handle, handle),
         display_name = @displayName,
         avatar_url = IIF(@isExtension, avatar_url, @avatarUrl),
         crm_avatar_agency_id = IIF(@isExtension, crm_avatar_agency_id, @avatarAgency),
         profile_url = COALESCE(@profileUrl, profile_url),
         gender = @gender,
         is_visible = @isVisible,
         status = 'active',
         connection_status = IIF(@isExtension, 'connected', connection_status),
         connection_source = IIF(@isExtension, 'extension', connection_source),
         last_sync_at = IIF(@isExtension, @now, last_sync_at),
         updated_at = @now
       WHERE agency_id = @agency AND platform = @platform AND platform_creator_id = @platformCreatorId`,
      params,
    );
  } else {
    const status = connectionStatus || (isExtension ? 'connected' : 'manual');
    db.run(
      `INSERT INTO creators (agency_id, platform, platform_creator_id, handle, display_name, avatar_url,
         crm_avatar_agency_id, profile_url, gender, is_visible, status, connection_status, connection_source,
         last_sync_at, created_at, updated_at)
       VALUES (@agency, @platform, @platformCreatorId, @handle, @displayName, @avatarUrl,
         @avatarAgency, @profileUrl, @gender, @isVisible, 'active', @status, @connectionSource,
         @lastSyncAt, @now, @now)`,
      {
        ...params,
        status,
        connectionSource: connectionSource || source,
        lastSyncAt: status === 'connected' ? now : null,
      },
    );
  }
  return sanitizeCreatorRow(find()!);
}

export const findCreator = (db: Reader, id: unknown, agencyId: number): CreatorRow | undefined =>
  db.get<CreatorRow>('SELECT * FROM creators WHERE id = ? AND agency_id = ?', [toNullableInt(id), agencyId]);

/**
 * The creator that a request body names: a `creator` record, which is stored, or a `creatorId`. Whatever names no
 * creator of the agency falls to its hidden placeholder. Check the caller's role and access around it.
 */
export function resolveCreator(db: Writer, payload: JsonObject, agencyId: unknown, now: string): CreatorRow {
  const agency = requireValidAgencyId(db, agencyId);
  if (isRecord(payload.creator)) return upsertCreator(db, payload.creator, agency, now);
  const creator = findCreator(db, payload.creatorId, agency) ?? ensureDefaultCreator(db, agency);
  if (!creator) throw new CodedError(`Agency ${agency} was not found`, 'AGENCY_NOT_FOUND');
  return creator;
}

/** Every creator of the agency but the placeholder, whatever its status, the last changed first. */
export function creatorsWithStats(db: Reader, agencyId: number, now: string): CreatorWithStats[] {
  return db
    .all<Omit<CreatorWithStats, 'connection_health'>>(
      `SELECT c.*,
         COALESCE((SELECT fan_count FROM fan_totals WHERE creator_id = c.id), 0) AS fan_count,
         ${grossRevenue} AS verified_revenue_cents,
         (SELECT COUNT(DISTINCT user_id) FROM creator_employee_assignments
          WHERE creator_id = c.id) AS employee_count
       FROM creators c
       WHERE c.agency_id = ? AND c.platform_creator_id <> ?
       ORDER BY julianday(c.updated_at) DESC, c.id DESC`,
      [agencyId, PLACEHOLDER_CREATOR_ID],
    )
    .map((row) => ({
      ...sanitizeCreatorRow(row as CreatorWithStats),
      connection_health: connectionHealth(row, now),
    }));
}

const freshForMs = 10 * 60_000;

function connectionHealth(creator: CreatorRow, now: string): string {
  if (creator.status === 'removed') return 'removed';
  if (creator.status === 'inactive') return 'paused';
  if (creator.connection_status !== 'connected') return creator.connection_status || 'manual';
  return Date.parse(now) - parseInstant(creator.last_sync_at) <= freshForMs ? 'connected' : 'stale';
}

/** How many creators the agency works with: neither the placeholder nor archived ones. */
export const realCreatorCount = (db: Reader, agencyId: number): number =>
  db.value<number>(
    `SELECT COUNT(*) FROM creators
     WHERE agency_id = ? AND platform_creator_id <> ? AND COALESCE(status, 'active') <> 'removed'`,
    [agencyId, PLACEHOLDER_CREATOR_ID],
  )!;
