import type { Derived } from './derived.ts';

const columns = ['handle', 'display_name', 'platform_fan_id'];
const values = (row: string) => columns.map((column) => `${row}.${column}`).join(', ');
const changed = columns.map((column) => `OLD.${column} IS NOT NEW.${column}`).join(' OR ');
const add = `INSERT INTO fan_search (rowid, ${columns.join(', ')}) VALUES (NEW.id, ${values('NEW')});`;
const remove = `
  INSERT INTO fan_search (fan_search, rowid, ${columns.join(', ')}) VALUES ('delete', OLD.id, ${values('OLD')});`;

/**
 * Finds the fans with a text anywhere in their names: reading 100,000 of them takes 100 ms, this index one or two. It
 * holds every run of three characters, but no copy of the names.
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
  fill: (schema) => [`INSERT INTO ${schema}.fan_search (fan_search) VALUES ('rebuild')`],
};

/**
 * What to ask the index for the fans that a LIKE pattern may match; they still have to be compared with it. Null when
 * the pattern has no three plain characters in a row, and only reading the names helps.
 */
export function fanSearchTerms(pattern: string): string | null {
  const terms = pattern.split(/[%_]+/).flatMap((text) => {
    const characters = [...text];
    // Side by side the threes cover the text with the fewest look-ups; the last one may overlap.
    const starts = characters.map((_, index) => index).filter((index) => index % 3 === 0);
    return characters.length < 3
      ? []
      : starts.map((start) =>
          characters
            .slice(Math.min(start, characters.length - 3))
            .slice(0, 3)
            .join(''),
        );
  });
  return terms.length ? terms.map((term) => `"${term.replaceAll('"', '""')}"`).join(' AND ') : null;
}
