import type { Reader } from '../../store/database.ts';

// The model learns from what was written to other fans. Their names have no place in what it writes next.

/** An expression for all names of the fan with this id, a line each. */
export const fanNames = (fanId: string): string => `(
  SELECT concat_ws(char(10), f.display_name, f.handle,
    (SELECT group_concat(handle, char(10)) FROM fan_aliases WHERE fan_id = f.id))
  FROM fans f WHERE f.id = ${fanId})`;

/** People call themselves these, and creators call everybody so. */
const ordinary = new Set(
  'the and you your not big hot sexy man boy guy king sir fan daddy baby babe bby love honey hey den och min din hjärtat'.split(
    ' ',
  ),
);

function wordsOf(name: string): string[] {
  const words = name.match(/[\p{L}\p{N}_]+/gu) ?? [];
  // Handles carry names as well: "marcus_92".
  const parts = words.flatMap((word) => [word, ...(word.match(/\p{L}+/gu) ?? [])]);
  return parts.filter(
    (word) => /\p{L}/u.test(word) && (word.length > 2 || word === name) && !ordinary.has(word.toLowerCase()),
  );
}

/** The text as it could have gone to anybody. */
export function withoutNames(text: string, names: string | null): string {
  const words = [...new Set((names ?? '').split('\n').flatMap(wordsOf))];
  if (!words.length) return text;
  const named = new RegExp(
    String.raw`[\s,]*(?<![\p{L}\p{N}_])@?(?:${words.join('|')})(?:'?s)?(?![\p{L}\p{N}_])`,
    'giu',
  );
  if (text.search(named) < 0) return text;
  return text
    .replaceAll(named, '')
    .replace(/^[\s,.!:;-]+/, '')
    .trim();
}

/**
 * The names of fans in texts of which nobody knows to whom they went, such as an operator's examples. Only what is
 * written like a name counts here, since among thousands of fans any word is somebody's.
 */
export function namesIn(db: Reader, creatorId: number, texts: readonly string[]): string {
  const written = texts.flatMap(
    (text) =>
      text.match(/(?<=[\p{L}\p{N},]\s+)\p{Lu}\p{Ll}{2,}(?![\p{L}\p{N}])|(?<=@)[\p{L}\p{N}_.-]+/gu) ?? [],
  );
  if (!written.length) return '';
  return db
    .all<{ name: string }>(
      `SELECT DISTINCT w.value AS name FROM json_each(?) w JOIN fans f ON f.creator_id = ?
         AND (f.handle = w.value COLLATE NOCASE OR f.display_name || ' ' LIKE w.value || ' %')`,
      [JSON.stringify([...new Set(written)]), creatorId],
    )
    .map(({ name }) => name)
    .join('\n');
}
