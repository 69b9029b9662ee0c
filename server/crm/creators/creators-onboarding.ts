/*
 * Writes the given onboarding fields of an agency, queues its cloud sync and returns the row as it
 * then stands. With no fields given it only reads.
 */
import type { Clock } from '../../base/clock.ts';
import type { WorkspaceSync } from '../../base/ports.ts';
import type { Value, Writer } from '../../store/database.ts';
import type { AgencyRow } from '../../store/rows.ts';

/**
 * These names are put into the SQL text, so only columns from this fixed list may get there.
 */
const onboardingColumns = [
  'selected_platforms',
  'onboarding_step',
  'onboarding_completed',
  'onboarding_completed_at',
] as const;

/** The one way to write how far an agency has come in its onboarding. */
export function updateAgencyOnboarding(
  { db, clock, workspaceSync }: { db: Writer; clock: Clock; workspaceSync: WorkspaceSync },
  agencyId: number,
  fields: Partial<Record<(typeof onboardingColumns)[number], Value>>,
): AgencyRow | undefined {
  // A key counts as given by its presence, so null is written too.
  const given = onboardingColumns.filter((column) => column in fields);
  if (given.length) {
    db.run(
      `UPDATE agencies SET ${given.map((column) => `${column} = @${column}`).join(', ')}, updated_at = @now
       WHERE id = @agencyId`,
      { ...fields, agencyId, now: clock.now() },
    );
    workspaceSync.queueAgencyCloudSync(agencyId);
  }
  return db.get<AgencyRow>('SELECT * FROM agencies WHERE id = ?', [agencyId]);
}
