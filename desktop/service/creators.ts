import { z } from 'zod';
import { interactivePartitionForCreator } from '../../shared/fansly/partitions.ts';
import type { ServiceClient } from './client.ts';

const creatorEntry = z.looseObject({
  id: z.number(),
  agency_id: z.number(),
  platform_creator_id: z.string().nullable(),
  handle: z.string().nullable(),
  display_name: z.string().nullable(),
  agency_session_namespace: z.string().nullable(),
});
const creatorList = z.object({ creators: z.array(creatorEntry) });

export type SyncCreatorEntry = z.infer<typeof creatorEntry>;

/** The creators that the shell works for, as the service listed them last. */
export interface CreatorDirectory {
  getCreators(): readonly SyncCreatorEntry[];
  getCreatorById(id: number): SyncCreatorEntry | null;
  /** The creator who works in the Fansly session of that name. Asks the service about one that isn't known yet. */
  findCreatorOf(session: string): Promise<SyncCreatorEntry | null>;
  /** Fails when the service doesn't answer with a list; the earlier one then stays. */
  refreshCreators(): Promise<readonly SyncCreatorEntry[]>;
  /** Somebody has signed in, perhaps to another workspace than the last one. */
  enterWorkspace(): void;
  /** Until the next sign-in there are no creators, whatever the service still holds. */
  leaveWorkspace(): void;
}

export function createCreatorDirectory(service: Pick<ServiceClient, 'get'>): CreatorDirectory {
  let creators: readonly SyncCreatorEntry[] = [];
  let hasLeft = false;
  /** Tells an answer that was asked for in an earlier workspace. */
  let visit = 0;

  const ofSession = (session: string) =>
    creators.find((creator) => interactivePartitionForCreator(creator) === session) ?? null;

  async function refreshCreators() {
    if (hasLeft) return creators;
    const asked = visit;
    const { ok, status, body } = await service.get('/api/internal/creators');
    if (asked !== visit) return creators;
    if (!ok) throw new Error(`creators HTTP ${status}`);
    creators = creatorList.parse(body).creators;
    return creators;
  }

  return {
    getCreators: () => creators,
    getCreatorById: (id) => creators.find((creator) => creator.id === id) ?? null,
    async findCreatorOf(session) {
      const known = ofSession(session);
      if (known) return known;
      await refreshCreators().catch(() => undefined);
      return ofSession(session);
    },
    refreshCreators,
    enterWorkspace: () => void (hasLeft = false),
    leaveWorkspace() {
      hasLeft = true;
      visit += 1;
      creators = [];
    },
  };
}
