/*
 * Two checks for the agent's routes: one turns a request into a single creator with its agency,
 * the other refuses a creator for whom the autopilot isn't allowed.
 */
import type { Request } from 'express';
import { signedIn } from '../auth/context.ts';
import type { AccessScope } from '../auth/scope.ts';
import { refuse } from '../base/errors.ts';
import { ondiAutoPilotAllowed, type SettingsDeps } from './settings/settings.ts';

export interface CreatorScope {
  creatorId: number;
  agencyId: number;
}

/** The one creator that a request is about. */
export function requireOneCreator(scope: AccessScope, request: Request, requested: unknown): CreatorScope {
  const creator = scope.scopedCreatorId(request, requested);
  // Both null and "all" are valid results of the scope but name no single creator. Past this line
  // the id can be turned into a number.
  if (creator === null || creator === 'all') refuse(400, 'Choose one specific creator for Ondi');
  return { creatorId: Number(creator), agencyId: signedIn(request).agency.id };
}

/** Refuses every creator but the one that the agent works for. */
export function requirePilot(deps: SettingsDeps, creatorId: number, agencyId: number): void {
  if (!ondiAutoPilotAllowed(deps, creatorId, agencyId)) {
    refuse(403, "Ondi isn't used for this creator.", { code: 'ondi_creator_not_allowed' });
  }
}
