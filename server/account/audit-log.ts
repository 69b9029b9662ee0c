/*
 * Reads an agency's audit log page by page and trims each entry's stored metadata for display.
 * Pages are linked by row id: the last id shown becomes the cursor, and the next page starts below
 * it.
 */
import { isRecord, safeJson } from '../base/values.ts';
import type { Reader } from '../store/database.ts';

/** One page of an agency's audit trail, newest first. */
export function auditPage(db: Reader, agencyId: number, query: { limit: string; cursor: string }) {
  // Missing, unreadable or "0" gives 50; the rest is held between 10 and 100, so "5" gives 10 and
  // "500" gives 100.
  const limit = Math.min(100, Math.max(10, Number.parseInt(query.limit, 10) || 50));
  // An empty cursor becomes NaN, which fails the `>= 0` test below and starts at the newest entry.
  const cursor = Number.parseInt(query.cursor, 10);
  const rows = db.all<AuditRow>(
    `SELECT l.id, l.action, l.metadata, l.created_at, u.display_name, u.email
     FROM audit_logs l LEFT JOIN users u ON u.id = l.user_id
     WHERE l.agency_id = ? AND l.id < ?
     ORDER BY l.id DESC LIMIT ?`,
    [agencyId, cursor >= 0 ? cursor : Number.MAX_SAFE_INTEGER, limit + 1],
  );
  // One row more than the page was asked for, only to learn whether another page follows.
  const hasMore = rows.length > limit;
  const events = rows.slice(0, limit).map((row) => ({
    id: row.id,
    action: row.action,
    metadata: publicAuditMetadata(row.metadata),
    createdAt: row.created_at,
    actor: row.display_name || row.email || 'Dovra system',
  }));
  return { events, nextCursor: hasMore ? String(events.at(-1)!.id) : null, hasMore };
}

interface AuditRow {
  id: number;
  action: string;
  metadata: string;
  created_at: string;
  display_name: string | null;
  email: string | null;
}

/**
 * Matches anywhere in a key, so `resetTokenId` goes as well, along with all that is under it.
 */
const blockedKey = /password|token|secret|credential|cookie|authorization|access.?key/is;

/** Stored metadata as the settings screen may show it: no secrets, and no more than a person would read. */
export function publicAuditMetadata(stored: string): unknown {
  const walk = (value: unknown, depth: number): unknown => {
    // The outermost value has depth 0, so whatever lies five levels down is replaced, even a plain
    // number.
    if (depth > 4) return '[nested data omitted]';
    if (Array.isArray(value)) return value.slice(0, 20).map((item) => walk(item, depth + 1));
    if (typeof value === 'string') return value.slice(0, 500);
    if (!isRecord(value)) return value;
    const shown = Object.entries(value).filter(([key]) => !blockedKey.test(key));
    return Object.fromEntries(shown.slice(0, 30).map(([key, inner]) => [key, walk(inner, depth + 1)]));
  };
  return walk(safeJson(stored), 0);
}
