/*
 * Answers the read requests about fans. A handler first settles what the signed-in member may see,
 * either a scope of creators or access to a single fan, and only then reads. For fan lists and the
 * inbox, a subquery picks the ids of one page and joins fetch their rows, so sorting and cutting
 * come before the wide rows are read. Plain totals come from counts kept in fan_totals and
 * fan_activity, while a search counts its own matches.
 */
import type { Request, RequestHandler, Response } from 'express';
import { signedIn } from '../../auth/context.ts';
import { type AccessScope, creatorWhere, requestedScope, type Scope, scopeParams } from '../../auth/scope.ts';
import { listPage, queryText, sendListPage } from '../../base/list-page.ts';
import type { Reader } from '../../store/database.ts';
import { fanSearchTerms } from '../../store/fan-search.ts';
import type { FanRow, MessageRow } from '../../store/rows.ts';
import { fanDetails, requireFanAccess } from './fan-reads.ts';

/** The fan list with its search, one fan, the inbox of conversations and a fan's message history. */
export function createFanReadRoutes(deps: { db: Reader; scope: AccessScope }) {
  const { db } = deps;

  return { list, show, inbox, messages } satisfies Record<string, RequestHandler>;

  function list(request: Request, response: Response): void {
    const scope = requestedScope(deps.scope, request);
    const page = listPage(request, { defaultLimit: 80, maxLimit: 200 });
    const params = { ...scopeParams(scope, signedIn(request).agency.id), ...page };
    // The zero characters go before the trim, so that blanks next to them are trimmed too. If
    // nothing is left, the plain list by spend is answered.
    const search = queryText(request.query.q).replaceAll('\0', '').trim();
    // The signs % and _ in the search stay wildcards of LIKE, so "st_r" finds "star".
    const { rows, total } = search
      ? searchFans(db, scope, { ...params, pattern: `%${search}%` })
      : {
          rows: fansBySpend(db, scope, params),
          total: fanCount(db, scope, params),
        };
    sendListPage(response, rows, { ...page, total });
  }

  // The access check refuses before any details are read; fanDetails then looks the fan up within
  // the agency once more.
  function show(request: Request, response: Response): void {
    const fan = requireFanAccess(deps, request, request.params.id);
    response.json(fanDetails(db, fan.id, signedIn(request).agency.id));
  }

  // The total is the count of fans, not of conversations, because fans without messages are listed
  // as well.
  function inbox(request: Request, response: Response): void {
    const scope = requestedScope(deps.scope, request);
    const page = listPage(request, { defaultLimit: 100, maxLimit: 200 });
    const params = { ...scopeParams(scope, signedIn(request).agency.id), ...page };
    sendListPage(response, conversations(db, scope, params), { ...page, total: fanCount(db, scope, params) });
  }

  /** Pages go back in time from the newest message; each is answered oldest first, as a chat is read. */
  function messages(request: Request, response: Response): void {
    const { id } = requireFanAccess(deps, request, request.params.id);
    const page = listPage(request, { defaultLimit: 200, maxLimit: 500 });
    // The id settles ties between equal times, without which a message could turn up on two pages
    // or on none. No extra row is read here: after the reversal it would stand first, as the
    // oldest.
    const rows = db.all<MessageRow>(
      'SELECT * FROM messages WHERE fan_id = ? ORDER BY created_at DESC, id DESC LIMIT ? OFFSET ?',
      [id, page.limit, page.offset],
    );
    const total = db.value<number>('SELECT message_count FROM fan_activity WHERE fan_id = ?', [id])!;
    sendListPage(response, rows.reverse(), { ...page, total });
  }
}

type ScopedPage = ReturnType<typeof scopeParams> & { limit: number; offset: number };

interface FanListEntry extends FanRow {
  creator_name: string | null;
}

/**
 * SUM over no rows is NULL, which COALESCE turns into 0, so a scope without fans still yields a
 * number.
 */
const fanCount = (db: Reader, scope: Scope, params: ScopedPage): number =>
  db.value<number>(
    `SELECT COALESCE(SUM(fan_count), 0) FROM fan_totals WHERE ${creatorWhere(scope)}`,
    params,
  )!;

/**
 * The columns have no table prefix, so that the order fits both fans and the found rows of a
 * search. The id makes it total, which keeps pages from overlapping. It must agree with the order
 * in fanRows, as a join doesn't keep that of its subquery.
 */
const bySpend = 'total_spend_cents DESC, updated_at DESC, id';

/**
 * The rows of a page, from the ids that `page` selects: chosen by an index alone, so that only a page's worth of fans
 * is ever read. Pages hold one row more than is shown, which tells whether there is a next one.
 */
const fanRows = (db: Reader, page: string, params: Readonly<Record<string, string | number | null>>) =>
  db.all<FanListEntry>(
    `SELECT f.*, c.display_name AS creator_name
     FROM (${page}) CROSS JOIN fans f USING (id) JOIN creators c ON c.id = f.creator_id
     ORDER BY f.total_spend_cents DESC, f.updated_at DESC, f.id`,
    params,
  );

const fansBySpend = (db: Reader, scope: Scope, params: ScopedPage) =>
  fanRows(
    db,
    `SELECT id FROM fans WHERE ${creatorWhere(scope)} ORDER BY ${bySpend} LIMIT @limit + 1 OFFSET @offset`,
    params,
  );

/**
 * With search terms the full-text index narrows the candidates and LIKE decides; without them LIKE
 * goes through the fans in scope.
 */
function searchFans(db: Reader, scope: Scope, params: ScopedPage & { pattern: string }) {
  const terms = fanSearchTerms(params.pattern);
  const candidates = terms
    ? 'fan_search s CROSS JOIN fans f ON f.id = s.rowid WHERE fan_search MATCH @terms AND'
    : 'fans f WHERE';
  // The matches are needed twice, for the count and for the page, so they are materialized once.
  // The statement yields one row even without matches, with total 0 and ids "[]", and it still
  // tells the total when the offset lies past the end.
  const { total, ids } = db.get<{ total: number; ids: string }>(
    `WITH found AS MATERIALIZED (
       SELECT f.id, f.total_spend_cents, f.updated_at FROM ${candidates} ${creatorWhere(scope, 'f.creator_id')}
         AND (f.handle LIKE @pattern OR f.display_name LIKE @pattern OR f.platform_fan_id LIKE @pattern))
     SELECT (SELECT COUNT(*) FROM found) AS total, (
       SELECT json_group_array(id) FROM (
         SELECT id FROM found ORDER BY ${bySpend} LIMIT @limit + 1 OFFSET @offset)) AS ids`,
    { ...params, terms },
  )!;
  return { rows: fanRows(db, 'SELECT value AS id FROM json_each(@ids)', { ids }), total };
}

/**
 * The last_message columns are null for a fan without messages, whose message_count is 0.
 */
export interface InboxRow extends FanListEntry {
  last_message_body: string | null;
  last_message_direction: string | null;
  last_message_created_at: string | null;
  message_count: number;
}

/** Every fan in scope, the one with the latest last message (or change, without messages) first. */
const conversations = (db: Reader, scope: Scope, params: ScopedPage): InboxRow[] =>
  db.all<InboxRow>(
    `SELECT f.*, c.display_name AS creator_name, m.body AS last_message_body,
       m.direction AS last_message_direction, m.created_at AS last_message_created_at, a.message_count
     FROM (SELECT fan_id FROM fan_activity WHERE ${creatorWhere(scope)}
           ORDER BY active_at DESC, fan_id LIMIT @limit + 1 OFFSET @offset)
     CROSS JOIN fan_activity a USING (fan_id)
     JOIN fans f ON f.id = a.fan_id
     JOIN creators c ON c.id = f.creator_id
     LEFT JOIN messages m ON m.id = a.last_message_id
     ORDER BY a.active_at DESC, a.fan_id`,
    params,
  );
