import { z } from 'zod';
import { firstTimeZone } from '../../shared/calendar.ts';
import { interactivePartitionForCreator } from '../../shared/fansly/partitions.ts';
import type { ServiceClient } from './client.ts';

const creatorEntry = z.looseObject({
  id: z.number(),
  agency_id: z.number(),
  platform_creator_id: z.string().nullable(),
  handle: z.string().nullable(),
  display_name: z.string().nullable(),
  /** Of her account at Fansly; empty while she is known by her handle alone. */
  account_id: z.string().nullish(),
  agency_session_namespace: z.string().nullable(),
  /** In which her workspace counts its days; `calendarOf` makes the calendar of it. */
  time_zone: z.string().default(firstTimeZone),
  /** Of which Fansly has told the whole income, the oldest first. */
  told_periods: z.array(z.object({ fromDay: z.string(), until: z.string() })).optional(),
});
const creatorList = z.object({ creators: z.array(creatorEntry) });

export type SyncCreatorEntry = z.infer<typeof creatorEntry>;

/** The creators that the shell works for, as the service listed them last. */
export interface CreatorDirectory {
  getCreators(): readonly SyncCreatorEntry[];
  getCreatorById(id: number): SyncCreatorEntry | null;
  /**
   * Does the work for the creator who works in the Fansly session of that name: at once, or when the service has told of
   * a new one. What a page of another workspace still brings is dropped here.
   */
  forCreatorOf: (session: string, work: (creator: SyncCreatorEntry) => void) => void;
  /** Fails when the service doesn't answer with a list; the earlier one then stays. */
  refreshCreators(): Promise<readonly SyncCreatorEntry[]>;
  /** Somebody has signed in, perhaps to another workspace than the last one. */
  enterWorkspace(): void;
  /** Until the next sign-in there are no creators, whatever the service still holds. */
  leaveWorkspace(): void;
}

/** `isLeft` tells the sessions in which nobody on this machine may work any more. */
export function createCreatorDirectory(
  service: Pick<ServiceClient, 'get'>,
  isLeft: (session: string) => boolean = () => false,
): CreatorDirectory {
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
    const listed = creatorList.parse(body).creators;
    creators = listed.filter((creator) => !isLeft(interactivePartitionForCreator(creator)));
    return creators;
  }

  return {
    getCreators: () => creators,
    getCreatorById: (id) => creators.find((creator) => creator.id === id) ?? null,
    forCreatorOf(session, work) {
      const known = ofSession(session);
      if (known) return work(known);
      const workIfFound = () => {
        const found = ofSession(session);
        if (found) work(found);
      };
      refreshCreators().then(workIfFound, () => undefined);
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
