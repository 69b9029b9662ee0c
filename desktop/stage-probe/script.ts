import Database from 'better-sqlite3';

export type ProbeMedia = Record<string, unknown>;

export interface ProbeScript {
  ok: true;
  id: number;
  title: string;
  text: string;
  priceCents: number;
  paidMedia: ProbeMedia[];
  previewMedia: ProbeMedia[];
  originalMediaCount: number;
}

interface ScriptRow {
  id: number;
  title: string;
  body: string | null;
  price_cents: number | null;
  media_json: string | null;
}

/** The newest script of that title, as the service has stored it. */
export function readProbeScriptPayload(
  databasePath: string,
  title: string,
): ProbeScript | { ok: false; reason: string; title: string } {
  try {
    const row = readScript(databasePath, title);
    if (!row) return { ok: false, reason: 'script_not_found', title };
    const media = parseMedia(row.media_json);
    const priceCents = Math.max(0, row.price_cents ?? 0);
    const previews = media.filter(({ role }) => role === 'preview');
    const paid = media.filter(({ role }) => role !== 'preview');
    // A priced script has something to sell.
    const sellsPreviews = priceCents > 0 && !paid.length;
    return {
      ok: true,
      id: row.id,
      title: row.title,
      text: (row.body ?? '').trim(),
      priceCents,
      paidMedia: sellsPreviews ? previews : paid,
      previewMedia: sellsPreviews ? [] : previews,
      originalMediaCount: media.length,
    };
  } catch (error) {
    return { ok: false, reason: (error as Error).message || 'script_probe_failed', title };
  }
}

function readScript(databasePath: string, title: string): ScriptRow | undefined {
  const database = new Database(databasePath, { readonly: true, fileMustExist: true });
  try {
    return database
      .prepare<[string], ScriptRow>(
        `SELECT id, title, body, price_cents, media_json FROM scripts
         WHERE title = ? COLLATE NOCASE ORDER BY id DESC LIMIT 1`,
      )
      .get(title);
  } finally {
    database.close();
  }
}

function parseMedia(text: string | null): ProbeMedia[] {
  try {
    const media: unknown = JSON.parse(text ?? '');
    return Array.isArray(media)
      ? (media as ProbeMedia[]).filter((item) => item && typeof item === 'object')
      : [];
  } catch {
    return [];
  }
}
