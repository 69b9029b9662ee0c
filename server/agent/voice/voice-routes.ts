/*
 * Answers the four requests about a creator's voice. Each one first settles which creator it is
 * for through requireOneCreator, by the query in show and by the body in the others. Saving and
 * learning change the stored profile and then report it through changed, which queues the sync and
 * writes the audit entry. The preview asks the cloud for a sample and stores nothing.
 */
import type { Request, RequestHandler, Response } from 'express';
import type { VoiceOverview } from '../../../shared/agent.ts';
import type { Audit } from '../../auth/audit.ts';
import { signedIn } from '../../auth/context.ts';
import type { AccessScope } from '../../auth/scope.ts';
import type { Clock } from '../../base/clock.ts';
import { errorMessage, refuse } from '../../base/errors.ts';
import type { WorkspaceSync } from '../../base/ports.ts';
import { type JsonObject, recordOf, toNumber, toText } from '../../base/values.ts';
import { classifyConversation } from '../../creator-voice-engine/classify.ts';
import { normalizeCreatorVoiceProfile } from '../../creator-voice-engine/profile.ts';
import type { Writer } from '../../store/database.ts';
import type { CreatorMessageExampleRow } from '../../store/rows.ts';
import { type CreatorScope, requireOneCreator } from '../access.ts';
import { writeCreatorRow } from '../creator-row.ts';
import type { AgentCloud } from '../generation/agent-cloud.ts';
import { creatorName } from '../generation/request.ts';
import { normalizeOndiVoiceLines } from '../settings/settings.ts';
import { learnVoice } from './learn-voice.ts';
import {
  creatorMessageExamples,
  creatorVoiceProfileRow,
  formatExample,
  saveCreatorVoiceProfile,
  syncManualVoiceExamples,
} from './voice-store.ts';

/** A creator's voice: shown, edited, learned from real replies and tried out. */
export function createVoiceRoutes(deps: {
  db: Writer;
  clock: Clock;
  scope: AccessScope;
  audit: Audit;
  workspaceSync: WorkspaceSync;
  agentCloud: AgentCloud;
}) {
  const { db, clock } = deps;

  // The handlers are function declarations, so they can be returned before the lines that define
  // them.
  return { show, save, learn, preview } satisfies Record<string, RequestHandler>;

  function show(request: Request, response: Response): void {
    const { creatorId, agencyId } = requireOneCreator(deps.scope, request, request.query.creatorId);
    // Lists at most 100 examples, the approved and best ones first. The feedback query only
    // counts, so it gives a row even with no feedback at all, and the `!` holds.
    const overview: VoiceOverview = {
      profile: creatorVoiceProfileRow(db, creatorId, agencyId),
      examples: db
        .all<CreatorMessageExampleRow>(
          `SELECT * FROM creator_message_examples WHERE creator_id = ? AND agency_id = ?
           ORDER BY approved DESC, quality_score DESC, updated_at DESC LIMIT 100`,
          [creatorId, agencyId],
        )
        .map((row) => ({ ...formatExample(row), createdAt: row.created_at, updatedAt: row.updated_at })),
      feedback: db.get<VoiceOverview['feedback']>(
        `SELECT COUNT(*) AS total, COUNT(*) FILTER (WHERE rating > 0) AS positive,
           COUNT(*) FILTER (WHERE rating < 0) AS negative, COUNT(*) FILTER (WHERE trim(edited_message) <> '') AS edited
         FROM ai_message_feedback WHERE creator_id = ? AND agency_id = ?`,
        [creatorId, agencyId],
      )!,
    };
    response.json(overview);
  }

  function save(request: Request, response: Response): void {
    const { body, creatorId, agencyId } = readBody(request);
    const sent = recordOf(body.profile);
    const profile = db.transaction(() => {
      const stored = creatorVoiceProfileRow(db, creatorId, agencyId);
      // The version rises with every save, whatever the page sends: with 4 stored, a sent 3 gives
      // 5 and a sent 9 gives 9.
      const version = Math.max(stored.version + 1, toNumber(sent.version) || 1);
      // Without a list the examples stay as they are. An empty list is still a list, and it
      // empties the pinned lines too.
      if (Array.isArray(body.examples)) {
        syncManualVoiceExamples(deps, creatorId, agencyId, body.examples);
        // The playbook shows the same list, and its next save would bring back the old one.
        const pinned = JSON.stringify(normalizeOndiVoiceLines(body.examples));
        writeCreatorRow(
          db,
          'ai_agent_settings',
          { creatorId, agencyId },
          { pinned_voice_examples: pinned, updated_at: clock.now() },
        );
      }
      // The version comes after the sent profile, so the one worked out above replaces the page's
      // own.
      return saveCreatorVoiceProfile(deps, creatorId, agencyId, { ...sent, version });
    });
    changed(request, agencyId, 'ondi.voice.updated', { creatorId, version: profile.version });
    response.json({ ok: true, profile });
  }

  function learn(request: Request, response: Response): void {
    const { body, creatorId, agencyId } = readBody(request);
    // A missing or zero limit means 300, 20 becomes 100 and 900 becomes 500. The least value
    // matches the fewest replies learnVoice accepts, so the limit alone never causes its refusal.
    const limit = Math.min(500, Math.max(100, Math.round(toNumber(body.limit) || 300)));
    const messages = learnVoice(deps, creatorId, agencyId, limit);
    // Read again, because learnVoice returns the number of replies and not the new profile.
    const profile = creatorVoiceProfileRow(db, creatorId, agencyId);
    changed(request, agencyId, 'ondi.voice.learned', { creatorId, messages, version: profile.version });
    response.json({ ok: true, profile, analyzed: messages });
  }

  async function preview(request: Request, response: Response): Promise<void> {
    const { body, creatorId, agencyId } = readBody(request);
    // A message of spaces alone is empty after the trim and is refused before the cloud is asked.
    const message = toText(body.message).trim().slice(0, 1200);
    if (!message) refuse(400, 'Write a fan message to preview the voice.');
    const classification = classifyConversation(message, [{ direction: 'inbound', body: message }]);
    const startedAt = clock.millis();
    // Whatever fails in here, the reading of profile and examples included, is answered as a 502
    // with its message.
    try {
      // The profile from the page is used, with the stored one handed along as its base, so
      // changes can be tried out before they are saved. Up to ten examples go with it, picked for
      // this message.
      const answer = await deps.agentCloud.ask('voice-preview', request, {
        userId: String(signedIn(request).user.id),
        creator: creatorName(db, creatorId),
        currentMessage: message,
        classification,
        voiceProfile: normalizeCreatorVoiceProfile(
          body.profile,
          creatorVoiceProfileRow(db, creatorId, agencyId),
        ),
        examples: creatorMessageExamples(db, creatorId, agencyId, classification, message, 10),
      });
      // The time runs from before the profile and examples were read, so it is a little more than
      // the cloud's own.
      response.json({ ok: true, preview: answer.preview, latencyMs: clock.millis() - startedAt });
    } catch (error) {
      refuse(502, errorMessage(error));
    }
  }

  // Handlers take their ids from here and not from the raw body, so none of them works on a
  // creator that requireOneCreator hasn't settled.
  function readBody(request: Request): CreatorScope & { body: JsonObject } {
    const body = recordOf(request.body);
    return { body, ...requireOneCreator(deps.scope, request, body.creatorId) };
  }

  // Called once the data is stored. A refusal or a failed transaction throws earlier, so it leaves
  // neither a sync nor an audit entry.
  function changed(request: Request, agencyId: number, action: string, details: object) {
    deps.workspaceSync.queueDesktopStateSync(agencyId, { immediate: true });
    deps.audit(request, action, details);
  }
}
