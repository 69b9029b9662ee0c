/*
 * Handles the requests of the agent's screen for one creator at a time. Each handler first has
 * `requireOneCreator` settle the creator and agency, and uses those ids from then on. Handlers
 * that change settings do it in a transaction, queue a desktop sync after it, and answer with
 * state read afresh. Reading the workspace also writes, since it retires old drafts first.
 */
import type { Request, RequestHandler, Response } from 'express';
import type { Audit } from '../auth/audit.ts';
import type { AccessScope } from '../auth/scope.ts';
import { recordOf } from '../base/values.ts';
import { requireOneCreator, requirePilot } from './access.ts';
import { writeCreatorRow } from './creator-row.ts';
import type { ActionDeps } from './delivery/action.ts';
import { invalidateLegacyOndiDrafts } from './drafts/policy.ts';
import { appendOndiRuntimeEvent, ondiRuntimeStateRow, retryEngine } from './runtime/runtime.ts';
import { runtimeOverview } from './runtime/overview.ts';
import { ondiQuietHoursState } from './settings/quiet-hours.ts';
import { saveAgentSettings } from './settings/save-settings.ts';
import { agentSettingsRow } from './settings/settings.ts';
import { syncManualVoiceExamples } from './voice/voice-store.ts';
import { agentWorkspace } from './workspace.ts';

/** The agent's screen: its queue and playbook, the engine's state and the operator's stop. */
export function createWorkspaceRoutes(deps: ActionDeps & { scope: AccessScope; audit: Audit }) {
  const { db, clock, workspaceSync } = deps;

  // The handlers are function declarations, so they can be returned above their bodies.
  // `satisfies` checks their signatures while the returned object keeps its exact keys.
  return { show, saveSettings, runtime, retry, pause } satisfies Record<string, RequestHandler>;

  function show(request: Request, response: Response): void {
    const creator = requireOneCreator(deps.scope, request, request.query.creatorId);
    requirePilot(deps, creator.creatorId, creator.agencyId);
    // Has to run before the workspace is built, or the queue could still show drafts that this
    // call invalidates.
    invalidateLegacyOndiDrafts(deps, creator.creatorId, creator.agencyId);
    response.json(agentWorkspace(deps, creator));
  }

  function saveSettings(request: Request, response: Response): void {
    const body = recordOf(request.body);
    const { creatorId, agencyId } = requireOneCreator(deps.scope, request, body.creatorId);
    requirePilot(deps, creatorId, agencyId);
    // A function and not a value, because the settings are read twice: as the base of the save,
    // and again for the response once it is committed.
    const read = () => agentSettingsRow(deps, creatorId, agencyId);
    // Settings and manual examples change together or not at all. The examples are taken from what
    // was saved, not from the raw body. `syncManualVoiceExamples` opens a transaction of its own
    // inside this one, so `db.transaction` must allow nesting.
    const { mode } = db.transaction(() => {
      const saved = saveAgentSettings(deps, creatorId, agencyId, read(), body);
      syncManualVoiceExamples(deps, creatorId, agencyId, saved.pinnedVoiceExamples);
      return saved;
    });
    // Sync and audit come after the transaction, so a save that throws neither queues a sync nor
    // leaves an audit entry.
    workspaceSync.queueDesktopStateSync(agencyId);
    deps.audit(request, 'ondi.settings.updated', { creatorId, mode });
    response.json({ ok: true, settings: read() });
  }

  function runtime(request: Request, response: Response): void {
    const { creatorId, agencyId } = requireOneCreator(deps.scope, request, request.query.creatorId);
    // Read once, so the quiet hours are judged by the same settings that the response shows.
    const settings = agentSettingsRow(deps, creatorId, agencyId);
    response.json({
      ...runtimeOverview(deps, creatorId, agencyId),
      settings,
      quietHoursActive: ondiQuietHoursState(settings, clock.millis()).active,
    });
  }

  function retry(request: Request, response: Response): void {
    const { creatorId, agencyId } = requireOneCreator(deps.scope, request, recordOf(request.body).creatorId);
    retryEngine(deps, creatorId, agencyId);
    workspaceSync.queueDesktopStateSync(agencyId);
    // The state is read after the retry, so the answer shows what the retry left behind.
    response.json({ ok: true, state: ondiRuntimeStateRow(db, creatorId, agencyId) });
  }

  /** Pauses, unless the request plainly says otherwise. */
  function pause(request: Request, response: Response): void {
    const body = recordOf(request.body);
    const { creatorId, agencyId } = requireOneCreator(deps.scope, request, body.creatorId);
    // Only a literal `false` resumes. A missing field, null, 0 or the text 'false' all pause, so a
    // malformed request ends on the stopped side.
    const paused = body.paused !== false;
    // The flag and its event are written together, so the log can't tell of a pause that was not
    // stored. The resume event names no level and leaves that to `appendOndiRuntimeEvent`.
    db.transaction(() => {
      writeCreatorRow(db, 'ai_agent_settings', { creatorId, agencyId }, { paused, updated_at: clock.now() });
      appendOndiRuntimeEvent(deps, agencyId, creatorId, {
        category: 'delivery',
        ...(paused
          ? { level: 'warning', code: 'emergency_paused', message: 'Ondi was paused by the operator.' }
          : { code: 'emergency_resumed', message: 'Ondi was resumed by the operator.' }),
      });
    });
    workspaceSync.queueDesktopStateSync(agencyId);
    response.json({ ok: true, settings: agentSettingsRow(deps, creatorId, agencyId) });
  }
}
