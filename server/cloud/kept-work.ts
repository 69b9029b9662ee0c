import { createHash } from 'node:crypto';
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { errorMessage } from '../base/errors.ts';
import type { Log } from '../base/log.ts';
import type { Reader } from '../store/database.ts';
import { type Journal, openJournal } from './journal.ts';
import { type LeftWork, toLeftWork } from './left-work.ts';
import type { OwnChanges } from './own-changes.ts';
import type { TeamAccess } from './team-access.ts';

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
}) {
  const { db, log, folder, ownChanges } = deps;
  const journals = new Map<string, Journal>();
  if (folder) mkdirSync(folder, { recursive: true, mode: 0o700 });

  /** The namespace is all of an agency that never changes and is the same after a restart. */
  function pathOf(agencyId: number): string {
    const namespace =
      db.value<string>('SELECT session_namespace FROM agencies WHERE id = ?', [agencyId]) ?? '';
    return join(folder, `${createHash('sha256').update(namespace).digest('hex').slice(0, 32)}.jsonl`);
  }
  function journalOf(agencyId: number): Journal {
    const path = pathOf(agencyId);
    const journal = journals.get(path) ?? openJournal(path);
    journals.set(path, journal);
    return journal;
  }

  /** Work goes on where the disk is full, say: mostly the cloud has the changes a moment later. */
  const attempt = (work: Promise<void>): Promise<void> =>
    work.catch((error: unknown) =>
      log.warn(`Unsaved work can't be kept on this computer: ${errorMessage(error)}`),
    );

  let underWay: Promise<void> | undefined;
  /** The agency whose copy the tables hold. */
  const presentAgency = () => db.value<number>('SELECT agency_id FROM cloud_revisions');

  return {
    isOn: folder !== '',
    /** Puts all that has been changed on the disk. Nothing to wait for when it is there already. */
    keep(): Promise<void> | undefined {
      const agencyId = folder ? presentAgency() : undefined;
      if (agencyId === undefined) return underWay;
      deps.teamAccess.note(agencyId);
      const touched = ownChanges.takeTouched();
      const pieces = touched.size ? ownChanges.readLeft(agencyId, touched) : [];
      if (!pieces.length) return underWay;
      const keeping = attempt(journalOf(agencyId).add(pieces)).then(() => {
        if (underWay === keeping) underWay = undefined;
      });
      return (underWay = keeping);
    },
    /** After the cloud has taken or given the workspace: only what is left now is kept on. */
    renew(agencyId: number): void {
      if (!folder || presentAgency() !== agencyId) return;
      ownChanges.takeTouched();
      void attempt(journalOf(agencyId).replace(ownChanges.readLeft(agencyId)));
    },
    async read(agencyId: number): Promise<LeftWork | undefined> {
      if (!folder) return undefined;
      const pieces = await journalOf(agencyId).read();
      return pieces.length ? toLeftWork(agencyId, pieces) : undefined;
    },
    /** Of a deleted workspace nothing may stay. */
    forget(agencyId: number): void {
      if (folder) void attempt(journalOf(agencyId).replace([]));
    },
    async close(): Promise<void> {
      for (const journal of journals.values()) await attempt(journal.close());
    },
  };
}
