import { z } from 'zod';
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
  /** Fails when the service doesn't answer with a list; the earlier one then stays. */
  refreshCreators(): Promise<readonly SyncCreatorEntry[]>;
}

export function createCreatorDirectory(service: Pick<ServiceClient, 'get'>): CreatorDirectory {
  let creators: readonly SyncCreatorEntry[] = [];
  return {
    getCreators: () => creators,
    getCreatorById: (id) => creators.find((creator) => creator.id === id) ?? null,
    async refreshCreators() {
      const { ok, status, body } = await service.get('/api/internal/creators');
      if (!ok) throw new Error(`creators HTTP ${status}`);
      creators = creatorList.parse(body).creators;
      return creators;
    },
  };
}
