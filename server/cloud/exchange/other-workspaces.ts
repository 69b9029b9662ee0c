import { CodedError } from '../../base/errors.ts';
import type { Settings } from '../../base/settings.ts';
import type { Reader } from '../../store/database.ts';
import { PLACEHOLDER_CREATOR_ID } from '../../store/defaults.ts';
import type { OwnChanges } from '../changes/own-changes.ts';
import { type WorkspaceTies, isUnsaved } from './ties.ts';

/** The code of a refusal that another try won't change. */
export const workspaceInTheWay = 'CLOUD_WORKSPACE_IN_THE_WAY';

export type OtherWorkspaces = ReturnType<typeof createOtherWorkspaces>;

/**
 * The ids in a workspace's copy leave no room for other workspaces' rows, and outside cloud-only mode a database may hold
 * several. So a copy comes in only where nothing would get lost.
 */
export function createOtherWorkspaces(deps: {
  db: Reader;
  ties: WorkspaceTies;
  ownChanges: OwnChanges;
  settings: Pick<Settings, 'cloudOnlyDesktop'>;
}) {
  const { db, ties } = deps;

  /** Agencies besides this one whose rows stand on a copy in the cloud. */
  const tied = (agencyId: number): number[] =>
    db
      .all<{ id: number }>('SELECT agency_id AS id FROM cloud_revisions WHERE agency_id <> ?', [agencyId])
      .map(({ id }) => id);

  const isSafe = (agencyId: number): boolean => {
    const tie = ties.get(agencyId);
    return tie ? !isUnsaved(tie) && !tie.failure : !deps.ownChanges.has(agencyId);
  };

  /** Another workspace that has rows here, besides the safe ones. The agency's own come in again on top of the copy. */
  function find(agencyId: number, safe: readonly number[]): string | undefined {
    return db.value<string>(
      // Every new agency gets scripts, and the default one its tags and scripts anew at every start.
      `SELECT a.name FROM agencies a
       WHERE a.id <> @agencyId AND a.id NOT IN (SELECT value FROM json_each(@safe)) AND (
         EXISTS (SELECT 1 FROM creators c WHERE c.agency_id = a.id AND (
           c.platform_creator_id <> '${PLACEHOLDER_CREATOR_ID}' OR EXISTS (SELECT 1 FROM fans WHERE creator_id = c.id)))
         OR a.slug <> 'local-agency' AND (
           EXISTS (SELECT 1 FROM scripts WHERE agency_id = a.id) OR EXISTS (SELECT 1 FROM tags WHERE agency_id = a.id)))
       LIMIT 1`,
      { safe: JSON.stringify(safe), agencyId },
    );
  }

  function refuse(inDanger: string | undefined): void {
    if (inDanger === undefined) return;
    throw new CodedError(
      `The workspace ${inDanger} on this computer would be lost, as it is stored nowhere else`,
      workspaceInTheWay,
    );
  }

  /** Whether people may be at work in another workspace here, from whom no pull may take the rows away. */
  const isInTheWay = (agencyId: number): boolean =>
    !deps.settings.cloudOnlyDesktop && find(agencyId, []) !== undefined;

  const findLoss = (agencyId: number) => find(agencyId, tied(agencyId).filter(isSafe));

  return {
    tied,
    /** The name of a workspace that keeps this one's copy out, as it would get lost. */
    findLoss,
    isInTheWay,
    /** Stops a load that would remove rows which were never in the cloud, or not in their present state. */
    refuseLosses: (agencyId: number) => refuse(findLoss(agencyId)),
    refuseAny(agencyId: number): void {
      if (!isInTheWay(agencyId)) return;
      throw new CodedError('Another workspace on this computer is in the way', workspaceInTheWay);
    },
  };
}
