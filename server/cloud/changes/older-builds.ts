import type { Store } from '../../store/database.ts';

/**
 * Who goes back to an older build for a while works there without anything being noted. Their session shows it, as only
 * newer builds note when it was last seen.
 */
export function noticeOlderBuilds(db: Store): void {
  const isUnnoted = 'noted_at IS NOT last_seen_at';
  const note = 'UPDATE user_sessions SET noted_at = last_seen_at';
  db.run(
    `UPDATE cloud_revisions SET is_followed = 0
     WHERE agency_id IN (SELECT agency_id FROM user_sessions WHERE ${isUnnoted})`,
  );
  db.run(`${note} WHERE ${isUnnoted}`);
  for (const [name, event] of Object.entries({ added: 'INSERT', seen: 'UPDATE OF last_seen_at' })) {
    db.exec(
      `CREATE TEMP TRIGGER own_sessions_${name} AFTER ${event} ON main.user_sessions BEGIN
         ${note} WHERE id = NEW.id; END;`,
    );
  }
}
