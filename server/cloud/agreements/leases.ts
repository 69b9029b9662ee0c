import { randomUUID } from 'node:crypto';
import type { Clock } from '../../base/clock.ts';
import { type Moment, ageOf } from '../../base/moments.ts';
import type { AnswerLeases, LeftToPeople } from '../../base/ports.ts';
import { safeJson } from '../../base/values.ts';
import type { Writer } from '../../store/database.ts';

// Which of an agency's machines answers a creator's fans by itself.
//
// The cloud only knows one document, which it takes or refuses as a whole, and an upload may last a minute. Asked before
// each message, it would keep fans waiting for minutes. So one machine answers for a creator: its name stands in the
// document, the others neither draft nor send for her, and for a while after each of its saves it writes to her fans
// without asking anybody.
//
// - The name goes up with saves that happen anyway, or with the one that a message has to wait for once the while is
//   over. It never causes an upload of its own.
// - Clocks differ, so nobody compares times. The holder counts `holdMs` from when the last byte of a save that the cloud
//   took had left: no other machine can have seen it earlier. The others count `lostAfterMs` from when they first see a
//   renewal, and from when they first find something due that the holder leaves undone. Then one of them goes on, and
//   only one, since the cloud refuses a save that doesn't know the newest renewal. The difference between the two is for
//   a message that is just leaving, and for its way into the chat.
// - A renewal whose answer got lost doesn't count for the holder, but does for the others.
// - With its name the holder tells which chats it leaves to people. Those it doesn't touch, and there whoever approves a
//   draft, on any machine, has their save decide (see ../exchange/claims.ts). In the other chats only the holder's own people send.
//   The holder goes by all lists that others may still be reading.
// - Older builds save the document without any of this. So a name that has vanished, and wasn't taken back, counts as if
//   it still stood there.

const holdMs = 40_000;
/** With a pull, a round of the window and an upload, another machine goes on within two minutes. */
const lostAfterMs = 55_000;
/** Two rounds of the window without anything to answer. */
const wishMs = 65_000;

interface Term {
  heldBy: string;
  left: LeftToPeople;
  /** When the last byte of the save that the cloud has taken it with had left. */
  since?: Moment;
}

/** What is known of another machine. */
interface Other extends Term {
  seenAt: number;
  /** Something was due already when this renewal came. */
  wasDue?: boolean;
  dueSince?: number;
}

export type Leases = ReturnType<typeof createLeases>;

export function createLeases({
  db,
  clock,
  ties,
}: {
  db: Writer;
  clock: Clock;
  /** An agency has a tie while its workspace is shared through the cloud. */
  ties: { get(agencyId: number): object | undefined; onUnbound(listener: () => void): void };
}) {
  const machine = randomUUID();
  let renewals = 0;
  /** These are by creator. */
  const wishes = new Map<number, { agencyId: number; at: number; left: LeftToPeople }>();
  const own = new Map<number, Term[]>();
  const others = new Map<number, Other>();
  /** What the save under way takes along, by agency. */
  const boarded = new Map<number, { creatorId: number; term: Term }[]>();
  let hasLooked = false;
  ties.onUnbound(() => {
    hasLooked = false;
    for (const known of [wishes, own, others]) known.clear();
  });

  const read = (creatorId: number) =>
    db.get<{ held_by: string; left_to_people: string }>(
      'SELECT held_by, left_to_people FROM ondi_leases WHERE creator_id = ?',
      [creatorId],
    );
  const isOwn = (creatorId: number) => read(creatorId)?.held_by.startsWith(machine) === true;
  const isOver = (since: number) => clock.steady() - since >= lostAfterMs;
  const isLost = ({ seenAt, dueSince = Infinity }: Other) => isOver(seenAt) && isOver(dueSince);
  const isLeft = ({ left }: Term, fan: string | null) => left === 'all' || left.includes(fan ?? '');

  /** The other machine that answers for the creator, lost or not. */
  function holder(creatorId: number): Other | undefined {
    const row = read(creatorId);
    if (row && (row.held_by === '' || row.held_by.startsWith(machine))) others.delete(creatorId);
    else if (row && others.get(creatorId)?.heldBy !== row.held_by) {
      const seenAt = clock.steady();
      const wasDue = others.get(creatorId)?.dueSince !== undefined;
      const left = safeJson(row.left_to_people) as LeftToPeople;
      // A name that was there before this service began is mostly that of its own earlier run.
      others.set(creatorId, {
        heldBy: row.held_by,
        left,
        seenAt,
        wasDue,
        ...(!hasLooked && { dueSince: seenAt }),
      });
    }
    return others.get(creatorId);
  }

  function write(agencyId: number, creatorId: number, heldBy: string, left: LeftToPeople): void {
    db.run(
      `INSERT INTO ondi_leases (agency_id, creator_id, held_by, left_to_people) VALUES (?, ?, ?, ?)
       ON CONFLICT (creator_id) DO UPDATE SET held_by = excluded.held_by, left_to_people = excluded.left_to_people`,
      [agencyId, creatorId, heldBy, JSON.stringify(left)],
    );
  }

  const port: AnswerLeases = {
    isForAnother({ agencyId, creatorId }) {
      const other = ties.get(agencyId) && holder(creatorId);
      hasLooked = true;
      if (!other) return false;
      // The holder's last renewal may arrive after what it has left undone was found. What is due in the next round as
      // well has waited since then, and not only from that round on.
      other.dueSince ??= other.wasDue && !isOver(other.seenAt) ? other.seenAt : clock.steady();
      return !isLost(other);
    },
    isLeftToPeople({ agencyId, creatorId }, fan) {
      const other = ties.get(agencyId) && holder(creatorId);
      return !other || isOver(other.seenAt) || isLeft(other, fan);
    },
    want: ({ agencyId, creatorId }, left) =>
      void wishes.set(creatorId, { agencyId, at: clock.steady(), left }),
    letGo({ creatorId }) {
      wishes.delete(creatorId);
      if (isOwn(creatorId)) db.run(`UPDATE ondi_leases SET held_by = '' WHERE creator_id = ?`, [creatorId]);
    },
    leftMs({ agencyId, creatorId }, fan) {
      if (!ties.get(agencyId)) return Infinity;
      const terms = own.get(creatorId) ?? [];
      const since = terms[0]?.since;
      if (!since || !isOwn(creatorId) || terms.some((term) => isLeft(term, fan))) return 0;
      return Math.max(0, holdMs - ageOf(clock, since));
    },
  };

  return {
    ...port,
    /** What others have saved is here: their time begins. */
    look(agencyId: number): void {
      const held = db.all<{ id: number }>('SELECT creator_id AS id FROM ondi_leases WHERE agency_id = ?', [
        agencyId,
      ]);
      for (const { id } of held) holder(id);
      hasLooked = true;
    },
    /** Right before the agency's workspace is written for an upload. */
    board(agencyId: number): void {
      const terms: { creatorId: number; term: Term }[] = [];
      boarded.set(agencyId, terms);
      for (const [creatorId, wish] of wishes) {
        const other = holder(creatorId);
        if (wish.agencyId !== agencyId || clock.steady() - wish.at > wishMs || (other && !isLost(other))) {
          continue;
        }
        const term: Term = { heldBy: `${machine}:${++renewals}`, left: wish.left };
        write(agencyId, creatorId, term.heldBy, term.left);
        own.set(creatorId, [...(own.get(creatorId) ?? []), term]);
        terms.push({ creatorId, term });
      }
    },
    /** The cloud has taken it. */
    arrived(agencyId: number, since: Moment): void {
      for (const { creatorId, term } of boarded.get(agencyId) ?? []) {
        term.since = since;
        const terms = own.get(creatorId) ?? [];
        own.set(creatorId, terms.slice(terms.indexOf(term)));
      }
      boarded.delete(agencyId);
    },
    /** The service ends. Its last save, if there is one, lets others go on at once. */
    end(): void {
      for (const [creatorId, { agencyId }] of wishes) port.letGo({ agencyId, creatorId });
    },
  };
}
