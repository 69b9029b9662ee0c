/**
 * Whose the creators' Fansly sign-ins are on this machine. Several people may use it, one after the other, so it is kept
 * who has worked with whom here: a sign-in stays for as long as one of them still may. When nobody does any more, the
 * creator's pages close and her session is erased, also after a restart. Where the service tells nothing, nothing goes.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { z } from 'zod';
import { type Clock, every, type Timer } from '../../shared/clock.ts';
import { creatorIdFromPartition, creatorPartitionName } from '../../shared/fansly/partitions.ts';
import { type AgencyAccess, sessionAccess } from '../../shared/fansly/session-access.ts';
import { clearFanslyPartitionStorage, listPersistentFanslyPartitions } from '../fansly-storage.ts';
import type { Platform } from '../platform/platform.ts';
import { replacePrivateFile } from '../runtime/private-file.ts';
import type { ServiceClient } from '../service/client.ts';
import { soon } from './soon.ts';

const CHECK_MS = 30_000;
/** Somebody may have taken her from them by mistake, and a sign-in can't be brought back. */
const LEFT_MS = 20_000;
/** A creator who was added a moment ago may be missing from the workspace until it has come together with the cloud's. */
const GONE_MS = 10 * 60_000;

/**
 * By session: who may work in it, and as what. Empty once it is nobody's; a session without an entry is unknown. Under an
 * agency's namespace: who of it has ever been signed in here.
 */
const holdersShape = z.record(z.string(), z.record(z.string(), z.enum(['owner', 'member'])));
type Holders = z.infer<typeof holdersShape>;
type People = Holders[string];

export interface SessionHolders {
  /** Whether the session was somebody's on this machine, and is nobody's any more. */
  isLeft(session: string): boolean;
  /** Asks the service now. Never fails. */
  check(): Promise<void>;
  start(): void;
  /** Gives what is being erased a moment to go: of a deleted agency the next run hears nothing. */
  stop(): Promise<void>;
}

interface HolderOptions {
  platform: Pick<Platform, 'pages' | 'partition'>;
  userDataPath: string;
  service: Pick<ServiceClient, 'get'>;
  clock: Clock;
  log: (message: string) => void;
}

export function createSessionHolders(options: HolderOptions): SessionHolders {
  const { platform, userDataPath, service, clock, log } = options;
  const file = join(userDataPath, 'fansly-session-holders.json');
  /** Since when the service says so of each session. */
  const nobodysSince = new Map<string, number>();
  const holders = readHolders(file);
  let schedule: Timer | undefined;
  let checking: Promise<void> | undefined;

  async function work() {
    const answer = await service.get('/api/internal/session-access');
    if (!answer.ok) return;
    const { agencies, deleted } = sessionAccess.parse(answer.body);
    const before = JSON.stringify(holders);
    const onDisk = listPersistentFanslyPartitions(userDataPath);
    const left = [
      ...agencies.flatMap((agency) => followAgency(agency, onDisk)),
      ...onDisk.filter((name) => !isLeft(name) && deleted.some((namespace) => isOfAgency(name, namespace))),
    ];
    for (const session of left) {
      // Marked once it is empty: until then each check tries again.
      if (!onDisk.includes(session) || (await erase(session))) holders[session] = {};
    }
    if (JSON.stringify(holders) !== before) replacePrivateFile(file, JSON.stringify(holders));
  }

  /** Answers the sessions that are nobody's any more. */
  function followAgency(agency: AgencyAccess, onDisk: readonly string[]): string[] {
    const { namespace, creatorIds } = agency;
    // An agency that has lost all creators at once has more likely lost its workspace.
    if (creatorIds.length === 0) return [];
    const users = (holders[namespace] ??= {});
    for (const { id, role, isSignedIn } of agency.people) if (isSignedIn) users[id] = role;
    const nameOf = (id: number) => creatorPartitionName(namespace, id);
    const stored = onDisk.filter((name) => name === nameOf(creatorIdFromPartition(name)));
    return [...new Set([...creatorIds.map(nameOf), ...stored])].filter((session) => {
      const id = creatorIdFromPartition(session);
      const before = holders[session] ?? {};
      if (!creatorIds.includes(id)) return !isLeft(session) && isNobodysFor(GONE_MS, session);
      const now = holdersOf(id, before, users, agency);
      const isHeld = Object.keys(now).length > 0;
      if (isHeld) {
        nobodysSince.delete(session);
        holders[session] = now;
      }
      return !isHeld && Object.keys(before).length > 0 && isNobodysFor(LEFT_MS, session);
    });
  }

  function isNobodysFor(ms: number, session: string): boolean {
    const since = nobodysSince.get(session) ?? clock.steady();
    nobodysSince.set(session, since);
    return clock.steady() - since >= ms;
  }

  async function erase(session: string): Promise<boolean> {
    try {
      const pages = platform.pages().filter(({ partition }) => partition?.name === session);
      await Promise.all(pages.map((page) => page.close()));
      await clearFanslyPartitionStorage(platform.partition(session), { preserveSignIn: false });
      log(`Erased ${session}: its creator is nobody's on this machine any more`);
      return true;
    } catch (error) {
      log(`Could not erase ${session}: ${(error as Error).message}`);
      return false;
    }
  }

  const isLeft = (session: string) => {
    const known = holders[session];
    return known !== undefined && Object.keys(known).length === 0;
  };

  function check() {
    checking ??= work()
      .catch((error: Error) => log(`Could not learn whose the Fansly sessions are: ${error.message}`))
      .finally(() => (checking = undefined));
    return checking;
  }

  return {
    isLeft,
    check,
    start() {
      schedule ??= every(clock, CHECK_MS, () => void check());
    },
    async stop() {
      schedule?.cancel();
      if (checking) await soon(checking, clock, () => undefined);
    },
  };

  function readHolders(path: string): Holders {
    try {
      return holdersShape.parse(JSON.parse(readFileSync(path, 'utf8')));
    } catch {
      // Without it nothing is known, and nothing is erased.
      return {};
    }
  }
}

function holdersOf(id: number, before: People, users: People, { people }: AgencyAccess): People {
  const now = { ...before };
  for (const { id: who, role, isSignedIn, creatorIds } of people) {
    const isHers = creatorIds.includes(id);
    if (isHers && (isSignedIn || before[who])) now[who] = role;
    // Of somebody who isn't signed in, the workspace may not know that they are an owner.
    else if (!isHers && (isSignedIn || before[who] === 'member')) delete now[who];
  }
  if (Object.keys(now).length > 0) return now;
  // She has gone to somebody else who works here. Until they are back the sign-in stays in the name of those who had her,
  // so that it goes when these leave the team: the computer may be theirs.
  if (people.some(({ id: who, creatorIds }) => users[who] && creatorIds.includes(id))) {
    for (const { id: who, role, isInTeam } of people) if (before[who] && isInTeam) now[who] = role;
  }
  return now;
}

const isOfAgency = (session: string, namespace: string) =>
  session === creatorPartitionName(namespace, creatorIdFromPartition(session)) ||
  session.startsWith(`persist:fansly-crm-${namespace}-link-`);
