import { drafts } from './drafts.ts';
import type { FollowedTable, Row } from './followed-tables.ts';
import type { Change } from './make-again.ts';

// Between machines that are at work the later save wins. Work that was left lying on a machine is saved last as well, but
// may be days older than what colleagues have done since. So it changes only what is still as it knew it.

/** Columns that tell one thing together. */
const media = ['media_json', 'vault_item_id', 'preview_vault_item_id'];

/** Whether somebody else has written the column. */
function isChangedThere(
  table: FollowedTable,
  { before, sent = [] }: Change,
  there: Row,
  column: string,
): boolean {
  const known = [before ?? table.blank, ...sent];
  // Of a deleted row older builds have noted only the key.
  return known.every((row) => column in row && row[column] !== there[column]);
}

/** Whether a row that was deleted here stays, as somebody else has worked on it. */
export const isWorkedOn = (table: FollowedTable, change: Change, there: Row): boolean =>
  table.weighty.some((column) => isChangedThere(table, change, there, column));

/** Whether the column stays as it is there, though it was written here. */
export function givesWay(table: FollowedTable, change: Change, there: Row, column: string): boolean {
  const isChanged = (name: string) => isChangedThere(table, change, there, name);
  const here = change.now!;
  // That a message has left, or may have, is a fact.
  if (table.name === drafts && (here.status === 'sent' || here.ordered_at !== null)) return false;
  if (table.name === 'scripts' && media.includes(column)) return media.some(isChanged);
  // A deleted note keeps its row.
  if (table.name === 'notes' && column === 'deleted_at') return isChanged('body');
  // Of two times the later one holds anyway.
  if (column.endsWith('_at') && here[column] !== null && there[column] !== null) return false;
  return isChanged(column);
}
