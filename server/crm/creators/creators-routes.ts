/*
 * Serves the agency's creators to its members and takes in reports from the extension. Handlers
 * that name a creator by path look it up within the signed-in agency, change it, announce the
 * change and answer with the result. Saving and the extension's reports share one upsert, which
 * finds or makes the creator from the body. An edit is instead worked out in full against the
 * stored row before anything is written.
 */
import type { Request, RequestHandler, Response } from 'express';
import type { Audit } from '../../auth/audit.ts';
import { signedIn } from '../../auth/context.ts';
import { type AccessScope, creatorWhere, scopeParams } from '../../auth/scope.ts';
import type { Clock } from '../../base/clock.ts';
import { refuse } from '../../base/errors.ts';
import type { FreshState, WorkspaceSync } from '../../base/ports.ts';
import { type JsonObject, recordOf, toText } from '../../base/values.ts';
import type { Writer } from '../../store/database.ts';
import type { CreatorRow } from '../../store/rows.ts';
import { assignCreator, creatorAssignments, replaceAssignments } from './creators-assignments.ts';
import { normalizeCrmAvatarUrl, readGender, readVisibility } from './creators-input.ts';
import { updateAgencyOnboarding } from './creators-onboarding.ts';
import {
  creatorsWithStats,
  findCreator,
  realCreatorCount,
  sanitizeCreatorRow,
  upsertCreator,
} from './creators.ts';

/** The agency's creators: list, add, edit, show or hide, assign to members, and take in what the extension sees. */
export function createCreatorRoutes(deps: {
  db: Writer;
  clock: Clock;
  scope: AccessScope;
  audit: Audit;
  freshState: FreshState;
  workspaceSync: WorkspaceSync;
}) {
  // `deps` itself stays in use as well, because the onboarding update needs the workspace sync
  // from it.
  const { db, clock, audit } = deps;

  return {
    list,
    isShown,
    save,
    edit,
    setVisibility,
    assignments,
    assign,
    identify,
    heartbeat,
  } satisfies Record<string, RequestHandler>;

  function list(request: Request, response: Response): void {
    const auth = signedIn(request);
    // No list means no restriction, while an empty list is still a list and shows the member
    // nothing.
    const assigned = deps.scope.assignedCreatorIds(auth);
    const creators = creatorsWithStats(db, auth.agency.id, clock.now());
    response.json(assigned ? creators.filter(({ id }) => assigned.includes(id)) : creators);
  }

  /** Whether the member is to see the creator, or `all` of them: the shell asks before it tells of any. */
  function isShown(request: Request, response: Response): void {
    const { id } = request.params;
    const scope = deps.scope.scopedCreatorId(request, id);
    // A function, so the query runs only once the scope has turned out to be the very id that was
    // asked for. For 'all' it isn't run at all.
    const isWorkedWith = () =>
      db.get(
        `SELECT 1 FROM creators WHERE ${creatorWhere(scope!, 'id')} AND status = 'active'
         AND COALESCE(is_visible, 1) = 1`,
        scopeParams(scope!, signedIn(request).agency.id),
      );
    // A scope that differs from the request means the member may not see what was asked. The
    // answer is the same 404 as for a hidden or paused creator, so it doesn't tell which was the
    // case.
    if (scope !== id || !(scope === 'all' || isWorkedWith())) refuse(404, 'Creator not found');
    response.status(204).end();
  }

  function save(request: Request, response: Response): void {
    const agencyId = signedIn(request).agency.id;
    const body = recordOf(request.body);
    // Creator, assignments and onboarding are stored together or not at all.
    const creator = db.transaction(() => {
      const creator = upsertCreator(db, body, agencyId, clock.now());
      // This only adds members. Saving again with a shorter list unassigns nobody, unlike an edit.
      if (Array.isArray(body.employeeIds)) assignCreator(db, creator.id, agencyId, body.employeeIds);
      // Counted after the upsert, so an agency's first creator already completes the onboarding.
      if (realCreatorCount(db, agencyId) > 0) {
        updateAgencyOnboarding(deps, agencyId, {
          onboarding_step: 'complete',
          onboarding_completed: 1,
          onboarding_completed_at: clock.now(),
        });
      }
      audit(request, 'creator.upsert', { creatorId: creator.id });
      return creator;
    });
    // Sent after the transaction, so that nobody is told of a save that was rolled back.
    emit(creator);
    response.json({ ...creator, assignments: creatorAssignments(db, creator.id, agencyId) });
  }

  function edit(request: Request, response: Response): void {
    const creator = requireCreator(request);
    const body = recordOf(request.body);
    // Refusals are thrown here, before the transaction opens, so a rejected edit writes nothing.
    const change = readCreatorEdit(creator, body);
    db.transaction(() => {
      db.run(
        `UPDATE creators SET handle = @handle, display_name = @display_name, profile_url = @profile_url,
           gender = @gender, is_visible = @is_visible, status = @status, avatar_url = @avatar_url,
           crm_avatar_agency_id = @crm_avatar_agency_id, updated_at = @now
         WHERE id = @id`,
        { ...change, id: creator.id, now: clock.now() },
      );
      // Without the field the assignments stay as they are; an empty array removes them all.
      if (Array.isArray(body.employeeIds)) {
        replaceAssignments(db, creator.id, creator.agency_id, body.employeeIds);
      }
      audit(request, 'creator.updated', { creatorId: creator.id });
    });
    emit(creator);
    // `creator` still holds the values from before the edit, so the row is read again for the
    // answer.
    response.json({
      ...sanitizeCreatorRow(requireCreator(request)),
      assignments: creatorAssignments(db, creator.id, creator.agency_id),
    });
  }

  function setVisibility(request: Request, response: Response): void {
    const creator = requireCreator(request);
    const body = recordOf(request.body);
    // A body that names neither field hides the creator. `isVisible` wins whenever it isn't null:
    // false beside `visible: true` still hides.
    const isVisible = Boolean(body.isVisible ?? body.visible);
    db.run('UPDATE creators SET is_visible = ?, updated_at = ? WHERE id = ?', [
      isVisible,
      clock.now(),
      creator.id,
    ]);
    audit(request, 'creator.visibility_updated', { creatorId: creator.id, isVisible });
    emit(creator);
    response.json(requireCreator(request));
  }

  function assignments(request: Request, response: Response): void {
    const { id, agency_id } = requireCreator(request);
    response.json(creatorAssignments(db, id, agency_id));
  }

  function assign(request: Request, response: Response): void {
    const creator = requireCreator(request);
    const { employeeIds } = recordOf(request.body);
    // Anything but an array counts as an empty list and unassigns everybody.
    replaceAssignments(db, creator.id, creator.agency_id, Array.isArray(employeeIds) ? employeeIds : []);
    emit(creator);
    response.json(creatorAssignments(db, creator.id, creator.agency_id));
  }

  /** The creator whose Fansly page an extension has open. */
  function identify(request: Request, response: Response): void {
    const body = recordOf(request.body);
    const creator = upsertFromExtension(request);
    // The flag depends on the source in the body itself, since the upsert is always given
    // 'extension' instead.
    emit(creator, ['desktop-sync-engine', 'sync-engine'].includes(toText(body.source)));
    response.json(creator);
  }

  /** The same, repeated while the page stays open. */
  function heartbeat(request: Request, response: Response): void {
    // The upsert comes first because the page may belong to a creator who isn't stored yet; the
    // update needs her id.
    const { id, agency_id } = upsertFromExtension(request);
    db.run(
      `UPDATE creators SET connection_status = 'connected', connection_source = 'extension',
         last_sync_at = @now, updated_at = @now WHERE id = @id`,
      { id, now: clock.now() },
    );
    // Read again, as the row from the upsert predates the update. It must exist, having just been
    // stored for this agency.
    const creator = findCreator(db, id, agency_id)!;
    emit(creator);
    response.json(creator);
  }

  function upsertFromExtension(request: Request) {
    // `source` stands after the spread, so a body can't put its own in place of 'extension'.
    return upsertCreator(
      db,
      { ...recordOf(request.body), source: 'extension' },
      signedIn(request).agency.id,
      clock.now(),
    );
  }

  function requireCreator(request: Request): CreatorRow {
    // The agency is part of the lookup, so another agency's creator is answered like one that
    // doesn't exist.
    return (
      findCreator(db, request.params.id, signedIn(request).agency.id) ?? refuse(404, 'Creator not found')
    );
  }

  function emit(creator: CreatorRow, isRealtime = false) {
    return deps.freshState.emitState({ agencyId: creator.agency_id, creatorId: creator.id, isRealtime });
  }
}

/**
 * Both spellings are listed because the check goes by key: naming one is refused even when the
 * value wouldn't change.
 */
const connectionFields = ['connectionStatus', 'connection_status', 'connectionSource', 'connection_source'];

/** The creator's columns as an owner's edit leaves them. What the body doesn't name stays. */
function readCreatorEdit(creator: CreatorRow, body: JsonObject) {
  // Without a status in the body the stored one is checked. A removed creator therefore fails with
  // 422 on an empty edit, and reaches the 409 below only when the body says 'active' or
  // 'inactive'.
  const status = body.status === undefined ? creator.status : toText(body.status).trim().toLowerCase();
  if (status !== 'active' && status !== 'inactive') {
    refuse(422, 'Creator status must be active or inactive. Removed creators are read-only.', {
      field: 'status',
    });
  }
  if (creator.status === 'removed') {
    refuse(409, 'Removed creators are archived and cannot be edited.', { code: 'creator_removed' });
  }
  if (connectionFields.some((field) => field in body)) {
    refuse(422, 'Connection health is verified by Dovra sync and cannot be changed manually.', {
      field: 'connectionStatus',
    });
  }
  // Null and undefined keep the stored text, while an empty string replaces it.
  const text = (value: unknown, stored: string | null) =>
    value === undefined || value === null ? stored : toText(value);
  // For the avatar the key's presence decides, because null has a meaning here: it removes the
  // image. The agency id beside it then becomes null too, and an image that is kept gets the
  // creator's agency.
  const hasAvatar = 'avatarUrl' in body || 'avatar_url' in body;
  const avatarUrl = hasAvatar ? normalizeCrmAvatarUrl(body.avatarUrl ?? body.avatar_url) : creator.avatar_url;
  return {
    handle: text(body.handle, creator.handle),
    display_name: text(body.displayName ?? body.display_name, creator.display_name),
    profile_url: text(body.profileUrl ?? body.profile_url, creator.profile_url),
    gender: readGender(body.gender ?? creator.gender, creator.gender),
    is_visible: readVisibility(body) ?? creator.is_visible,
    status,
    avatar_url: avatarUrl,
    crm_avatar_agency_id: hasAvatar ? avatarUrl && creator.agency_id : creator.crm_avatar_agency_id,
  };
}
