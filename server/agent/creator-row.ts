import type { Value, Writer } from '../store/database.ts';

/**
 * Writes columns of the one row that a creator has in a table. The others keep their values, or get their defaults in a
 * new row. The names are our own.
 */
export function writeCreatorRow(
  db: Writer,
  table: 'ai_agent_settings' | 'creator_voice_profiles' | 'ondi_runtime_state',
  { creatorId, agencyId }: { creatorId: number; agencyId: number },
  values: Readonly<Record<string, Value>>,
): void {
  const names = Object.keys(values);
  db.run(
    `INSERT INTO ${table} (creator_id, agency_id, ${names.join(', ')})
     VALUES (@creatorId, @agencyId, ${names.map((name) => `@${name}`).join(', ')})
     ON CONFLICT (creator_id) DO UPDATE SET ${names.map((name) => `${name} = @${name}`).join(', ')}`,
    { ...values, creatorId, agencyId },
  );
}
