import type { Derived } from './derived.ts';

const columns = ['handle', 'display_name', 'platform_fan_id'];
const values = (row: string) => columns.map((column) => `${row}.${column}`).join(', ');
const changed = columns.map((column) => `OLD.${column} IS NOT NEW.${column}`).join(' OR ');
const add = `INSERT INTO fan_search (rowid, ${columns.join(', ')}) VALUES (NEW.id, ${values('NEW')});`;
const remove = `
  INSERT INTO fan_search (fan_search, rowid, ${columns.join(', ')}) VALUES ('delete', OLD.id, ${values('OLD')});`;

/**
 * Finds the fans with a text anywhere in their names: reading 100,000 of them takes 100 ms, this index a tenth of one.
 * It serves LIKE patterns with three plain characters in a row, and holds no copy of the names.
 */
export const fanSearch: Derived = {
  tables: {
    fan_search: `CREATE VIRTUAL TABLE fan_search USING fts5(
      ${columns.join(', ')}, content='fans', content_rowid='id', tokenize='trigram', detail='none', columnsize=0)`,
  },
  triggers: {
    fan_search_insert: `AFTER INSERT ON fans BEGIN ${add} END`,
    fan_search_delete: `AFTER DELETE ON fans BEGIN ${remove} END`,
    fan_search_update: `AFTER UPDATE OF ${columns.join(', ')} ON fans WHEN ${changed} BEGIN ${remove} ${add} END`,
  },
  fill: `INSERT INTO fan_search (fan_search) VALUES ('rebuild');`,
};
