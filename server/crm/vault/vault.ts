/*
 * Answers the HTTP requests that list, sync and extend the stored vaults. Listing narrows its
 * queries to the scope the request may see. Both writing routes first settle the creator through
 * readTarget, then store, then emit the new state and answer from the database. Listing and
 * syncing share one sort order and one way of merging albums.
 */
import type { Request, RequestHandler, Response } from 'express';
import { signedIn } from '../../auth/context.ts';
import { type AccessScope, creatorWhere, requestedScope, scopeParams } from '../../auth/scope.ts';
import type { Clock } from '../../base/clock.ts';
import { listPage, pageCursor } from '../../base/list-page.ts';
import type { FreshState } from '../../base/ports.ts';
import { type JsonObject, isRecord, recordOf } from '../../base/values.ts';
import type { Writer } from '../../store/database.ts';
import type { VaultItemRow } from '../../store/rows.ts';
import { requireNamedCreator } from '../creators/creators-access.ts';
import { normalizeVaultAlbums } from './vault-albums.ts';
import { addVaultItem, storeVaultItems } from './vault-sync.ts';

/**
 * The latest upload first. Fansly numbers media as they come, while the service may learn of them in any order and all
 * at once.
 */
const newestFirst = 'CAST(fansly_media_id AS INTEGER) DESC, created_at DESC, id DESC';

/** The service's copy of the creators' Fansly vaults. */
export function createVaultRoutes(deps: {
  db: Writer;
  clock: Clock;
  scope: AccessScope;
  freshState: FreshState;
}) {
  const { db, freshState } = deps;

  return { list, sync, add } satisfies Record<string, RequestHandler>;

  /** One page of media, newest first, with the albums of the whole scope. */
  function list(request: Request, response: Response): void {
    const visible = requestedScope(deps.scope, request);
    // The parameters must come from the same scope as creatorWhere below, whose SQL they fill.
    const params = scopeParams(visible, signedIn(request).agency.id);
    const { limit, offset } = listPage(request, { defaultLimit: 100 });
    // The inner query picks the page, the outer one loads the rows. IN keeps no order, so the
    // sorting is repeated. One row more than the limit is fetched to see whether another page
    // follows.
    const rows = db.all<VaultItemRow>(
      `SELECT * FROM vault_items WHERE id IN (
         SELECT id FROM vault_items WHERE ${creatorWhere(visible)}
         ORDER BY ${newestFirst} LIMIT @limit OFFSET @offset)
       ORDER BY ${newestFirst}`,
      { ...params, limit: limit + 1, offset },
    );
    // Groups the whole scope rather than the page. A medium without an album id is grouped under
    // its category.
    const albums = db.all<JsonObject & { count: number }>(
      `SELECT COALESCE(NULLIF(album_id, ''), category) AS id, COALESCE(NULLIF(category, ''), 'Unsorted') AS name,
         COUNT(*) AS count, MAX(local_path) AS coverUrl
       FROM vault_items WHERE ${creatorWhere(visible)} GROUP BY 1, 2`,
      params,
    );
    // Each medium falls into exactly one group, so the sum is the number of media in the scope.
    const total = albums.reduce((sum, { count }) => sum + count, 0);
    const items = rows.slice(0, limit);
    const end = offset + items.length;
    // With a limit of 3 and 5 media, the first page ends at 3 and has more; the second ends at 5
    // and has not.
    const hasMore = rows.length > limit || end < total;
    // The records bring their counts, so the items of this page don't add to them and can merely
    // lend a missing cover.
    response.json({
      items,
      albums: normalizeVaultAlbums([{ id: 'All', name: 'All', count: total }, ...albums], items),
      pagination: { total, pageSize: items.length, hasMore, nextCursor: hasMore ? pageCursor(end) : null },
    });
  }

  /** Takes in a whole vault as it was read in the creator's Fansly page. */
  function sync(request: Request, response: Response): void {
    const { body, agencyId, creatorId } = readTarget(request);
    storeVaultItems(db, creatorId, records(body.items));
    // Read back in full, so the answer includes media that this reading lacked.
    const items = db.all<VaultItemRow>(
      `SELECT * FROM vault_items WHERE creator_id = ? ORDER BY ${newestFirst}`,
      [creatorId],
    );
    // Comes after the write, so whoever reads on this signal finds the new rows.
    freshState.emitState({ agencyId, creatorId });
    response.json({ ok: true, items, albums: normalizeVaultAlbums(records(body.albums), items) });
  }

  function add(request: Request, response: Response): void {
    const { body, agencyId, creatorId } = readTarget(request);
    const id = addVaultItem(db, creatorId, body);
    freshState.emitState({ agencyId, creatorId });
    // Reads the row back, so the answer also has the columns that the insert left to the database.
    response.json(db.get('SELECT * FROM vault_items WHERE id = ?', [id]));
  }

  function readTarget(request: Request) {
    const body = recordOf(request.body);
    // Runs before anything is written. The ids come from the creator it returns, not from the
    // request body.
    const creator = requireNamedCreator(deps, request, body);
    return { body, agencyId: creator.agency_id, creatorId: creator.id };
  }
}

/**
 * A missing or malformed list counts as empty, and entries that are no records are dropped.
 */
const records = (value: unknown): JsonObject[] => (Array.isArray(value) ? value.filter(isRecord) : []);
