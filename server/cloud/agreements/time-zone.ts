import type { RequestHandler } from 'express';
import { timeZoneHeader } from '../../../shared/accounts.ts';
import { isTimeZone } from '../../../shared/calendar.ts';
import { isOwner } from '../../auth/context.ts';
import type { Clock } from '../../base/clock.ts';
import type { Settings } from '../../base/settings.ts';
import { workspaceCalendar } from '../../store/calendars.ts';
import type { Writer } from '../../store/database.ts';
import { PLACEHOLDER_CREATOR_ID } from '../../store/defaults.ts';

// Which time zone a workspace counts its days in. The first owner's computer gives it one, and all the others take that
// over with the workspace's copy. Where two began at once, the copy that the cloud took first holds.
//
// Older builds drop the record from the copies that they save, but carry the team's along as it stands. So the zone is
// noted there too, with each creator, under a status that means nothing to them.

const noted = 'time-zone';

interface Zone {
  time_zone: string;
  named_at: number;
}

export type WorkspaceZone = ReturnType<typeof createWorkspaceZone>;

export function createWorkspaceZone(deps: {
  db: Writer;
  clock: Clock;
  settings: Pick<Settings, 'timeZone' | 'machineTimeZone'>;
  /** Whether the workspace's rows are here, and not still on their way from the cloud. */
  isHere: (agencyId: number) => boolean;
  onChange: (agencyId: number) => void;
}) {
  const { db, clock, settings } = deps;
  /** Workspaces in which the setting has had its say since the start: another machine's may come after it. */
  const named = new Set<number>();

  const zoneOf = (agencyId: number): Zone | undefined => {
    const zone = db.get<Zone>('SELECT time_zone, named_at FROM workspace_calendar WHERE agency_id = ?', [
      agencyId,
    ]);
    return isTimeZone(zone?.time_zone) ? zone : undefined;
  };

  const noteOf = (agencyId: number): Zone | undefined => {
    const note = db.get<Zone>(
      `SELECT display_name AS time_zone, version AS named_at FROM creator_access
       WHERE email = ? AND creator_id IN (SELECT id FROM creators WHERE agency_id = ?) ORDER BY version DESC`,
      [noted, agencyId],
    );
    return isTimeZone(note?.time_zone) ? note : undefined;
  };

  /** Answers whether anything was not so before. */
  function write(agencyId: number, zone: Zone): boolean {
    const values = { ...zone, agencyId, noted };
    const { changes } = db.run(
      `INSERT INTO workspace_calendar (agency_id, time_zone, named_at) VALUES (@agencyId, @time_zone, @named_at)
       ON CONFLICT DO UPDATE SET time_zone = excluded.time_zone, named_at = excluded.named_at
       WHERE time_zone <> excluded.time_zone OR named_at <> excluded.named_at`,
      values,
    );
    const notes = db.run(
      `INSERT INTO creator_access (creator_id, email, display_name, status, version)
       SELECT id, @noted, @time_zone, @noted, @named_at FROM creators
       WHERE agency_id = @agencyId AND platform_creator_id <> '${PLACEHOLDER_CREATOR_ID}'
       ON CONFLICT DO UPDATE SET display_name = excluded.display_name, version = excluded.version
       WHERE display_name <> excluded.display_name OR version <> excluded.version`,
      values,
    );
    return changes + notes.changes > 0;
  }

  /** An owner is at work on this machine. */
  function decide(agencyId: number): void {
    const zone = zoneOf(agencyId);
    const wanted = !named.has(agencyId) && settings.timeZone;
    named.add(agencyId);
    let next: Zone | undefined;
    if (wanted && wanted !== zone?.time_zone) {
      next = { time_zone: wanted, named_at: Math.max(clock.millis(), (zone?.named_at ?? 0) + 1) };
    } else if (!zone) {
      next = noteOf(agencyId) ?? { time_zone: settings.machineTimeZone, named_at: 0 };
    }
    if (!next) return;
    db.transaction(() => write(agencyId, next));
    deps.onChange(agencyId);
  }

  const tell: RequestHandler = ({ auth }, response, next) => {
    if (auth && deps.isHere(auth.agency.id)) {
      if (isOwner(auth)) decide(auth.agency.id);
      response.set(timeZoneHeader, workspaceCalendar(db, auth.agency.id).timeZone);
    }
    next();
  };

  return {
    /** Tells the window with every answer in which zone its days are. */
    tell,
    zoneOf,
    /**
     * A copy has taken the workspace's place, in which `before` held. Answers whether the copy lacks what holds now.
     */
    settle(agencyId: number, before: Zone | undefined): boolean {
      const there = zoneOf(agencyId) ?? noteOf(agencyId);
      const isLater = before && (!there || before.named_at > there.named_at);
      const zone = isLater ? before : there;
      return zone !== undefined && write(agencyId, zone);
    },
  };
}
