import type { Reader } from '../store/database.ts';

/** By this other machines know the fan as well. */
export const fanslyIdOf = (db: Reader, fanId: number): string | null =>
  db.value<string | null>('SELECT platform_fan_id FROM fans WHERE id = ?', [fanId]) ?? null;
