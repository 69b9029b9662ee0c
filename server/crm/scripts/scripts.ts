/*
 * Serves the list of scripts and creates, changes and deletes them. Create and update both pass
 * the request through readScript, which yields a whole row ready to be written, so a partial
 * update is filled up from the stored script before any check. A write is followed by a queued
 * sync of the agency. Access is decided by usableScript, to which changeable adds the stricter
 * rule for changes.
 */
import type { Request, RequestHandler, Response } from 'express';
import { isOwner, signedIn } from '../../auth/context.ts';
import { type AccessScope, requestedScope } from '../../auth/scope.ts';
import { refuse } from '../../base/errors.ts';
import { listPage, queryText, sendListPage } from '../../base/list-page.ts';
import type { WorkspaceSync } from '../../base/ports.ts';
import { type JsonObject, recordOf, toNullableInt } from '../../base/values.ts';
import type { Reader, Writer } from '../../store/database.ts';
import { canonicalScriptMediaItems, isPreview, scriptVaultScopeError } from './script-media.ts';
import { findScript, listScripts, type ScriptRow } from './script-rows.ts';
import { parseScriptTags, readScriptTexts } from './script-values.ts';

/**
 * The script library. A creator's script belongs to everybody who works with that creator; one that the agency
 * shares may be used by all and changed by owners alone. To others it doesn't exist.
 */
export function createScriptRoutes(deps: { db: Writer; scope: AccessScope; workspaceSync: WorkspaceSync }) {
  const { db, scope, workspaceSync } = deps;

  // The check against handlers keeps the four names in the type, so a misspelt one fails to
  // compile.
  return { list, create, update, remove } satisfies Record<string, RequestHandler>;

  function list(request: Request, response: Response): void {
    const { agency } = signedIn(request);
    const page = listPage(request, { defaultLimit: 100 });
    const { rows, total } = listScripts(
      db,
      {
        agencyId: agency.id,
        scope: requestedScope(scope, request),
        category: queryText(request.query.category).trim(),
        search: queryText(request.query.q).trim(),
      },
      page,
    );
    // The rows may hold one more than the page's limit, as listScripts leaves it to this call to
    // tell whether a next page exists.
    sendListPage(response, rows, { ...page, total });
  }

  function create(request: Request, response: Response): void {
    const { agency } = signedIn(request);
    const script = readScript(request, recordOf(request.body));
    const { id } = db.run(
      `INSERT INTO scripts (agency_id, creator_id, title, category, body, price_cents, internal_notes, tags,
         vault_item_id, preview_vault_item_id, media_json)
       VALUES (@agencyId, @creator_id, @title, @category, @body, @price_cents, @internal_notes, @tags,
         @vault_item_id, @preview_vault_item_id, @media_json)`,
      { ...script, agencyId: agency.id },
    );
    workspaceSync.queueAgencyCloudSync(agency.id);
    // Read back from the database, so that the answer has the joined vault columns and the same
    // form as a row of the list.
    response.json(findScript(db, id, agency.id));
  }

  function update(request: Request, response: Response): void {
    const { agency } = signedIn(request);
    // Must come before the body is read, since the stored script is both the proof of access and
    // the source of what the body leaves out.
    const stored = changeable(request);
    const script = readScript(request, recordOf(request.body), stored);
    // Writes all columns, also the unchanged ones, with the values that readScript filled in.
    db.run(
      `UPDATE scripts SET creator_id = @creator_id, title = @title, category = @category, body = @body,
         price_cents = @price_cents, internal_notes = @internal_notes, tags = @tags,
         vault_item_id = @vault_item_id, preview_vault_item_id = @preview_vault_item_id, media_json = @media_json
       WHERE id = @id`,
      { ...script, id: stored.id },
    );
    workspaceSync.queueAgencyCloudSync(agency.id);
    response.json(findScript(db, stored.id, agency.id));
  }

  function remove(request: Request, response: Response): void {
    const { agency } = signedIn(request);
    // The lookup has already checked agency and access, so the id is enough for the statement.
    db.run('DELETE FROM scripts WHERE id = ?', [changeable(request).id]);
    workspaceSync.queueAgencyCloudSync(agency.id);
    response.json({ ok: true });
  }

  function changeable(request: Request): ScriptRow {
    const script = usableScript({ db, scope }, request);
    if (script.creator_id === null && !isOwner(signedIn(request))) refuse(404, 'Script not found');
    return script;
  }

  /** Reads and checks a whole script. What the body leaves out comes from the stored one. */
  function readScript(request: Request, input: JsonObject, stored?: ScriptRow) {
    const { agency } = signedIn(request);
    const texts = readScriptTexts(input, stored);
    // Asks whether the key is there, not whether it has a value: a creatorId of null is a wish to
    // share the script and must not fall back to the stored creator.
    const creatorId = stored && !('creatorId' in input) ? stored.creator_id : readCreator(request, input);
    // Stored tags are already JSON text; those of the body are made so, and both are cleaned
    // below. Null clears them.
    const tags = stored && !('tags' in input) ? stored.tags : JSON.stringify(input.tags ?? []);
    // For a script from before the media list these are the media built from its id columns, so
    // its first update stores them as a list.
    const sent = stored && !('media_items' in input) ? stored.media_items : input.media_items;
    // Runs even when the body names no media, because a new creator means another vault to find
    // them in.
    const media = canonicalScriptMediaItems(db, creatorId, sent);
    const paid = media.filter((item) => !isPreview(item));
    // An empty message passes with 1500 cents and a paid medium; with a price of 0 or with nothing
    // but a preview it is refused.
    if (!texts.body && !(texts.price_cents > 0 && paid.length > 0)) {
      refuse(
        400,
        'Message is required unless this is a priced PPV with paid media. Ondi writes the PPV message when sending.',
        { field: 'body' },
      );
    }
    // Needs the completed items: a medium that wasn't found has lost its id by now, and that is
    // what gets it refused.
    const error = scriptVaultScopeError(db, agency.id, creatorId, media);
    if (error) refuse(422, error, { field: 'media_items' });
    // The keys are the parameter names of both statements. The two id columns repeat the first
    // medium of each kind from the list.
    return {
      ...texts,
      creator_id: creatorId,
      tags: JSON.stringify(parseScriptTags(tags)),
      vault_item_id: toNullableInt(paid[0]?.vault_item_id),
      preview_vault_item_id: toNullableInt(media.find(isPreview)?.vault_item_id),
      media_json: JSON.stringify(media),
    };
  }

  function readCreator(request: Request, { creatorId }: JsonObject): number | null {
    const auth = signedIn(request);
    // No creator means a shared script, which is for owners to make.
    if (!creatorId) {
      return isOwner(auth) ? null : refuse(403, 'Choose a creator assigned to your account');
    }
    const id = toNullableInt(creatorId);
    return id !== null && scope.canSellForCreator(auth, id) ? id : refuse(404, 'Creator not found');
  }
}

/** The script of the path when the member may use it: the agency's shared ones and those of their creators. */
export function usableScript(deps: { db: Reader; scope: AccessScope }, request: Request): ScriptRow {
  // Shared scripts pass without a look at the member's creators. A malformed id, another agency's
  // script and a creator out of reach all end in the same 404, so the answer doesn't tell whether
  // the script exists.
  const auth = signedIn(request);
  const script = findScript(deps.db, toNullableInt(request.params.id), auth.agency.id);
  if (!script || (script.creator_id !== null && !deps.scope.canOperateCreator(auth, script.creator_id))) {
    refuse(404, 'Script not found');
  }
  return script;
}
