import { createHash } from 'node:crypto';
import { readdir, rm } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { errorMessage } from '../../base/errors.ts';
import type { Log } from '../../base/log.ts';
import { recordOf } from '../../base/values.ts';
import type { Reader } from '../../store/database.ts';
import type { TeamAccess } from '../agreements/team-access.ts';
import type { ReceivedState } from '../copy/reader.ts';
import { type Journal, type LeftPiece, type Piece, ifMissing, openJournal, readJournal } from './journal.ts';
import { type LeftWork, toLeftWork } from './left-work.ts';
import type { OwnChanges } from './own-changes.ts';
import type { SaveMarks } from './save-marks.ts';

export type KeptWork = ReturnType<typeof createKeptWork>;

/**
 * In cloud-only mode the workspace lies in memory, so a crash or a power cut would take along whatever the cloud doesn't
 * have yet. Just that is kept in a file of each agency's own until it is saved, and comes back with the agency's next
 * sign-in here. A workspace in a file keeps all of it anyway.
 */
export function createKeptWork(deps: {
  db: Reader;
  log: Log;
  /** Empty where nothing is to be kept. */
  folder: string;
  ownChanges: Pick<OwnChanges, 'takeTouched' | 'readLeft'>;
  teamAccess: Pick<TeamAccess, 'note'>;
  marks: Pick<SaveMarks, 'run' | 'last'>;
}) {
  const { db, log, folder, ownChanges, marks } = deps;
  const journals = new Map<string, Journal>();
  /** A try to write has failed, so the files lack something until all that is left is written anew. */
  let isFailing = false;

  const runOf = (file: string) => basename(file, '.jsonl').replace(/^\w+-/, '');
  const stamped = (pieces: readonly Piece[]) => pieces.map((piece) => ({ ...piece, after: marks.last }));
  /** Files of earlier runs whose work is in the tables now. */
  const takenOver = new Map<string, string[]>();

  /** The namespace is all of an agency that never changes and is the same after a restart. */
  function nameOf(agencyId: number): string {
    const namespace =
      db.value<string>('SELECT session_namespace FROM agencies WHERE id = ?', [agencyId]) ?? '';
    return createHash('sha256').update(namespace).digest('hex').slice(0, 32);
  }
  /** The service of a shell that has crashed may still be at its last save, so each run writes files of its own. */
  function journalOf(name: string): Journal {
    const journal = journals.get(name) ?? openJournal(join(folder, `${name}-${marks.run}.jsonl`));
    journals.set(name, journal);
    return journal;
  }
  const filesOf = async (name: string): Promise<string[]> =>
    (await readdir(folder).catch(ifMissing<string[]>([])))
      .filter((file) => file.startsWith(`${name}-`))
      .sort()
      .map((file) => join(folder, file));

  /** These are all that is left of the agency's work. */
  async function replace(name: string, pieces: readonly Piece[]): Promise<void> {
    const outdated = takenOver.get(name) ?? [];
    await journalOf(name).replace(stamped(pieces));
    isFailing = false;
    for (const file of outdated) await rm(file, { force: true });
    takenOver.delete(name);
  }

  /** Work goes on where the disk is full, say: mostly the cloud has the changes a moment later. */
  const attempt = (work: Promise<void>): Promise<void> =>
    work.catch((error: unknown) => {
      isFailing = true;
      log.warn(`Unsaved work can't be kept on this computer: ${errorMessage(error)}`);
    });

  let underWay: Promise<void> | undefined;
  /** The agency whose copy the tables hold. */
  const presentAgency = () => db.value<number>('SELECT agency_id FROM cloud_revisions');

  return {
    isOn: folder !== '',
    /** Whether unsaved work would be lost with this process. */
    get isFailing() {
      return isFailing;
    },
    /** Puts all that has been changed on the disk. Nothing to wait for when it is there already. */
    keep(): Promise<void> | undefined {
      const agencyId = folder ? presentAgency() : undefined;
      if (agencyId === undefined) return underWay;
      deps.teamAccess.note(agencyId);
      const touched = ownChanges.takeTouched();
      const name = nameOf(agencyId);
      let writing: Promise<void>;
      if (isFailing) writing = replace(name, ownChanges.readLeft(agencyId));
      else {
        const pieces = touched.size ? ownChanges.readLeft(agencyId, touched) : [];
        if (!pieces.length) return underWay;
        writing = journalOf(name).add(stamped(pieces));
      }
      const keeping = attempt(writing).then(() => {
        if (underWay === keeping) underWay = undefined;
      });
      return (underWay = keeping);
    },
    /** After the cloud has taken or given the workspace: only what is left now is kept on. */
    renew(agencyId: number): void {
      if (!folder || presentAgency() !== agencyId) return;
      deps.teamAccess.note(agencyId);
      ownChanges.takeTouched();
      void attempt(replace(nameOf(agencyId), ownChanges.readLeft(agencyId)));
    },
    /** What the copy doesn't hold yet. Made again, the rest would undo what others have changed since. */
    async read(agencyId: number, copy: ReceivedState): Promise<LeftWork | undefined> {
      if (!folder) return undefined;
      const name = nameOf(agencyId);
      const own = journalOf(name);
      const saves = [...copy.rows('workspaceSaves')].map(recordOf);
      const savedOf = (file: string) =>
        Number(saves.find(({ saved_by }) => saved_by === runOf(file))?.number ?? 0);
      const pieces: LeftPiece[] = [];
      try {
        const earlier = (await filesOf(name)).filter((file) => file !== own.path);
        for (const file of earlier) pieces.push(...(await readJournal(file, savedOf(file))));
        takenOver.set(name, earlier);
        pieces.push(...(await own.read(savedOf(own.path))));
      } catch (error) {
        // What can't be read stays where it is, and keeps nobody out.
        log.warn(`Unsaved work on this computer can't be read: ${errorMessage(error)}`);
      }
      return pieces.length ? toLeftWork(db, agencyId, pieces) : undefined;
    },
    /** Of a deleted workspace nothing may stay. */
    forget(agencyId: number): void {
      if (!folder) return;
      const name = nameOf(agencyId);
      void attempt(
        filesOf(name).then((files) => {
          takenOver.set(
            name,
            files.filter((file) => file !== journalOf(name).path),
          );
          return replace(name, []);
        }),
      );
    },
    async close(): Promise<void> {
      for (const journal of journals.values()) await attempt(journal.close());
    },
  };
}
