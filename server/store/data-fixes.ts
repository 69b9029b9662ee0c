import type { Clock } from '../base/clock.ts';
import type { Store, Writer } from './database.ts';
import { ensureDefaultAgency, newSessionNamespace, PLACEHOLDER_CREATOR_ID } from './defaults.ts';

// Each of these runs at every start and touches only rows that are still in an old state. None reads a large table
// from end to end.

export function fillSessionNamespaces(db: Writer, clock: Clock): void {
  const bare = db.all<{ id: number }>(`SELECT id FROM agencies WHERE coalesce(session_namespace, '') = ''`);
  for (const { id } of bare) {
    db.run('UPDATE agencies SET session_namespace = ?, updated_at = ? WHERE id = ?', [
      newSessionNamespace(),
      clock.now(),
      id,
    ]);
  }
}

export function giveScriptsToDefaultAgency(db: Writer): void {
  const { id } = ensureDefaultAgency(db);
  if (id > 0) db.run('UPDATE scripts SET agency_id = ? WHERE agency_id IS NULL', [id]);
}

export function hidePlaceholderCreators(db: Writer): void {
  db.run('UPDATE creators SET is_visible = 0 WHERE platform_creator_id = ? AND is_visible <> 0', [
    PLACEHOLDER_CREATOR_ID,
  ]);
}

/** Only pictures that an agency uploaded itself may stay: an address would tell its host who looks at it. */
export function removeForeignAvatars(db: Writer): void {
  db.run(`UPDATE creators SET avatar_url = NULL WHERE avatar_url NOT LIKE 'data:image/%'`);
  db.run(
    `UPDATE creators SET avatar_url = NULL WHERE crm_avatar_agency_id IS NULL AND avatar_url IS NOT NULL`,
  );
}

/** One inbound message has one draft. The index keeps it so from then on. */
export function removeDuplicateDrafts(db: Store): void {
  const name = 'idx_ai_agent_drafts_source';
  if (db.get(`SELECT 1 FROM sqlite_schema WHERE type = 'index' AND name = ?`, [name])) return;
  db.run(
    `DELETE FROM ai_agent_drafts WHERE source_message_id IS NOT NULL AND id NOT IN (
       SELECT max(id) FROM ai_agent_drafts WHERE source_message_id IS NOT NULL
       GROUP BY creator_id, fan_id, source_message_id)`,
  );
}

export function fillNoteUpdateTimes(db: Writer): void {
  db.run('UPDATE notes SET updated_at = created_at WHERE updated_at IS NULL');
}

/**
 * Builds that didn't note it asked for the terms only where they made an account. Where any doubt is left, the cloud is
 * taken to know it, since its word then counts.
 */
export function noteWhereAccountsBelong(db: Writer): void {
  db.run(
    `UPDATE users SET in_cloud = terms_version IS NULL
       OR EXISTS (SELECT 1 FROM user_sessions s WHERE s.user_id = users.id AND s.from_cloud)
       OR EXISTS (SELECT 1 FROM agency_memberships m JOIN cloud_revisions r USING (agency_id) WHERE m.user_id = users.id)
     WHERE in_cloud IS NULL`,
  );
}

/** Older builds kept whole e-mails, and with them links that let anyone in. */
export function redactOutbox(db: Writer): void {
  db.run(
    `UPDATE email_outbox SET body = '[redacted:' || type || ']'
     WHERE type IN ('employee_invite', 'employee_invite_resend', 'password_reset')
       AND body NOT LIKE '[redacted:%'`,
  );
}
