/*
 * Handles a person's request for a draft by checking access, running the generator and returning
 * the formatted row with status 201. The creator is resolved first, because the pilot check and
 * the fan's ownership check both depend on it.
 */
import type { RequestHandler } from 'express';
import type { AccessScope } from '../../auth/scope.ts';
import { ApiError, errorMessage, refuse } from '../../base/errors.ts';
import { recordOf } from '../../base/values.ts';
import { requireFanAccess } from '../../crm/fans/fan-reads.ts';
import { requireOneCreator, requirePilot } from '../access.ts';
import { formatAgentDraft } from '../drafts/drafts.ts';
import type { SettingsDeps } from '../settings/settings.ts';
import type { GenerateOndiDraft } from './generate.ts';

/** A person asks for a draft to one fan, or for another one. */
export function createDraftRoute(
  deps: SettingsDeps & { scope: AccessScope; generate: GenerateOndiDraft },
): RequestHandler {
  return async (request, response) => {
    const body = recordOf(request.body);
    const { creatorId, agencyId } = requireOneCreator(deps.scope, request, body.creatorId);
    requirePilot(deps, creatorId, agencyId);
    const fan = requireFanAccess(deps, request, body.fanId);
    // Access to a fan isn't enough: the fan must also belong to the creator named in the request,
    // or the draft would mix two creators.
    if (fan.creator_id !== creatorId) refuse(404, 'Fan not found for this creator');
    try {
      // Just a literal true forces a new draft; the string 'true' doesn't.
      const draft = await deps.generate(
        request,
        { creatorId, agencyId, fan },
        { force: body.force === true },
      );
      response.status(201).json({ ok: true, draft: formatAgentDraft(draft) });
    } catch (error) {
      // An ApiError keeps its own status; other failures become a 502.
      if (error instanceof ApiError) throw error;
      refuse(502, errorMessage(error) || 'Ondi could not prepare this reply right now.');
    }
  };
}
