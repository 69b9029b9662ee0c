/*
 * Handles the request to put a reply into a fan's open chat, and answers when the browser tab has
 * confirmed it or failed to. Access to the fan and the text are checked before anything is sent.
 * The route keeps no state of its own: the tab registry finds the socket and settles the wait.
 */
import type { Request, RequestHandler, Response } from 'express';
import { signedIn } from '../../auth/context.ts';
import type { AccessScope } from '../../auth/scope.ts';
import { refuse } from '../../base/errors.ts';
import { recordOf, toText } from '../../base/values.ts';
import type { Reader } from '../../store/database.ts';
import type { ExtensionTabs } from './extension-socket-tabs.ts';
import { fanDetails, requireFanAccess } from '../fans/fan-reads.ts';

/** Places a reply in the composer of the browser tab that shows the fan's chat. It is stored once Fansly has it. */
export function createDraftRoutes(deps: { db: Reader; scope: AccessScope; extensionTabs: ExtensionTabs }) {
  return { stage } satisfies Record<string, RequestHandler>;

  async function stage(request: Request, response: Response): Promise<void> {
    const agencyId = signedIn(request).agency.id;
    const fan = requireFanAccess(deps, request, request.params.id);
    const body = toText(recordOf(request.body).body).trim();
    if (!body) refuse(400, 'Message body is required');
    // The registry returns null, not a promise, when no open tab shows this chat, so the refusal
    // comes at once and without waiting.
    const sent =
      deps.extensionTabs.sendDraft(
        { agencyId, creatorId: fan.creator_id, platformFanId: fan.platform_fan_id },
        { fanId: fan.id, body },
      ) ?? refuse(409, 'Open this fan chat in Fansly and click Sync in the sidebar first.');
    const outcome = await sent;
    // Either five seconds passed or the tab's socket closed, and the code tells which. After a
    // timeout the text may still have reached the composer, since just the confirmation is known
    // to be missing.
    if (outcome !== 'acknowledged') {
      refuse(504, 'Fansly did not confirm that the draft was inserted.', { code: outcome });
    }
    response.json({ ok: true, staged: true, fan: fanDetails(deps.db, fan.id, agencyId) });
  }
}
