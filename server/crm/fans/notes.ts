/*
 * Serves the staff's notes on a fan, each handler first checking that the caller may see the fan.
 * Adding stores the note and emits fresh state, while editing and deleting look up the live note,
 * check its authorship, write, and then record an audit entry and queue a cloud sync. Checks come
 * before the first write, and a refusal ends the handler, so a refused request changes nothing.
 */
import type { Request, RequestHandler, Response } from 'express';
import type { Audit } from '../../auth/audit.ts';
import { isOwner, signedIn } from '../../auth/context.ts';
import type { AccessScope } from '../../auth/scope.ts';
import type { Clock } from '../../base/clock.ts';
import { refuse } from '../../base/errors.ts';
import type { FreshState, WorkspaceSync } from '../../base/ports.ts';
import { recordOf, toNullableInt, toText } from '../../base/values.ts';
import type { Writer } from '../../store/database.ts';
import type { NoteRow } from '../../store/rows.ts';
import { requireFanAccess } from './fan-reads.ts';

/** The staff's notes on a fan: add, edit, delete. A deleted note keeps its row. */
export function createNoteRoutes(deps: {
  db: Writer;
  clock: Clock;
  scope: AccessScope;
  audit: Audit;
  freshState: FreshState;
  workspaceSync: WorkspaceSync;
}) {
  const { db, clock } = deps;

  return { add, edit, remove } satisfies Record<string, RequestHandler>;

  function add(request: Request, response: Response): void {
    const { user, agency } = signedIn(request);
    const fan = requireFanAccess(deps, request, request.params.id);
    // An empty string is falsy, so a missing text and one of blanks alone both end here.
    const body = noteBody(request) || refuse(400, 'Note is required');
    const { id } = db.run(
      `INSERT INTO notes (fan_id, author_user_id, author_email, body, created_at, updated_at)
       VALUES (@fanId, @userId, @email, @body, @now, @now)`,
      { fanId: fan.id, userId: user.id, email: user.email, body, now: clock.now() },
    );
    // Comes after the insert, so that whoever reloads on this signal finds the note.
    deps.freshState.emitState({ agencyId: agency.id, fanId: fan.id, creatorId: fan.creator_id });
    response.status(201).json({ ok: true, note: readNote(id) });
  }

  function edit(request: Request, response: Response): void {
    const fan = requireFanAccess(deps, request, request.params.fanId);
    // The text is checked before the note is looked up, so an empty text answers 400 even where
    // the note doesn't exist.
    const body = noteBody(request) || refuse(400, 'Note is required', { field: 'body' });
    const note = requireOwnNote(request, fan.id, 'edit');
    db.run('UPDATE notes SET body = ?, updated_at = ? WHERE id = ?', [body, clock.now(), note.id]);
    // The row passed on is the one read before the update. That is enough, as only its two ids are
    // used; the answer reads the note again.
    finish(request, 'fan_note.updated', note);
    response.json({ ok: true, note: readNote(note.id) });
  }

  function remove(request: Request, response: Response): void {
    const fan = requireFanAccess(deps, request, request.params.fanId);
    const note = requireOwnNote(request, fan.id, 'delete');
    // Only marks the row. The lookup in requireOwnNote demands an empty `deleted_at`, so a second
    // delete or a late edit gets 404.
    db.run('UPDATE notes SET deleted_at = @now, updated_at = @now WHERE id = @id', {
      id: note.id,
      now: clock.now(),
    });
    finish(request, 'fan_note.deleted', note);
    response.json({ ok: true, deleted: true, noteId: note.id });
  }

  function readNote(id: number) {
    // The left join keeps a note whose author has no user row; its `author_name` is then null.
    return db.get<NoteRow & { author_name: string | null }>(
      `SELECT n.*, u.display_name AS author_name FROM notes n LEFT JOIN users u ON u.id = n.author_user_id
       WHERE n.id = ?`,
      [id],
    );
  }

  /** The fan's live note, which only its author and the owner may change. */
  function requireOwnNote(request: Request, fanId: number, action: 'edit' | 'delete'): NoteRow {
    const auth = signedIn(request);
    // The fan is part of the condition because access was checked for that fan alone. Without it,
    // a note id of another fan could be reached through this one's path.
    const note =
      db.get<NoteRow>('SELECT * FROM notes WHERE id = ? AND fan_id = ? AND deleted_at IS NULL', [
        toNullableInt(request.params.noteId),
        fanId,
      ]) ?? refuse(404, 'Note not found');
    if (!isOwner(auth) && note.author_user_id !== auth.user.id) {
      refuse(403, `Only the author or workspace owner can ${action} this note`);
    }
    return note;
  }

  function finish(request: Request, action: string, note: NoteRow): void {
    deps.audit(request, action, { fanId: note.fan_id, noteId: note.id });
    deps.workspaceSync.queueAgencyCloudSync(signedIn(request).agency.id);
  }
}

/** The trimmed text of the request, which may be empty. */
function noteBody(request: Request): string {
  // The length is measured after trimming: 2,000 characters with blanks around them pass, 2,001
  // don't.
  const body = toText(recordOf(request.body).body).trim();
  if (body.length > 2000) refuse(422, 'Note can contain at most 2,000 characters', { field: 'body' });
  return body;
}
