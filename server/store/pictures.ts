import { withoutPictures } from '../../shared/pictures.ts';
import { HAS_PICTURES } from './crm-tables.ts';
import type { Writer } from './database.ts';

/** Where older builds kept the pictures of what was sold or is for sale, as a part of some JSON. */
export const picturedColumns: Readonly<Record<string, string>> = {
  revenue_events: 'raw_payload',
  scripts: 'media_json',
  own_bookings: 'input',
};

/** JSON without the pictures in it. */
export function textWithoutPictures(text: string): string {
  if (!text.includes('"data:')) return text;
  try {
    return JSON.stringify(withoutPictures(JSON.parse(text) as unknown));
  } catch {
    return text;
  }
}

export function removeStoredPictures(db: Writer): void {
  for (const [table, column] of Object.entries(picturedColumns)) {
    // The ledger is long, but it has an index of these rows.
    const condition = HAS_PICTURES.replace('raw_payload', column);
    for (const { id } of db.all<{ id: number }>(`SELECT id FROM ${table} WHERE ${condition}`)) {
      const text = db.value<string>(`SELECT ${column} FROM ${table} WHERE id = ?`, [id])!;
      const short = textWithoutPictures(text);
      if (short !== text) db.run(`UPDATE ${table} SET ${column} = ? WHERE id = ?`, [short, id]);
    }
  }
}
