import { OWN_VOICE } from '../../store/crm-tables.ts';
import type { Reader } from '../../store/database.ts';

// The model learns from what was written to other fans. Their names have no place in what it writes next.

/** An expression for all names of the fan with this id, a line each. */
export const fanNames = (fanId: string): string => `(
  SELECT concat_ws(char(10), f.display_name, f.handle,
    (SELECT group_concat(handle, char(10)) FROM fan_aliases WHERE fan_id = f.id))
  FROM fans f WHERE f.id = ${fanId})`;

/** Creators call everybody so. */
const endearments = 'sir daddy baby babe bby love honey sexy king hjärtat'.split(' ');
const textsRead = 1000;

/**
 * What is written in many chats is a word, whoever is called so: fans are named May and Will, and handles such as
 * "just_like_you" are made of nothing else.
 */
export function ordinaryWords(db: Reader, creatorId: number): ReadonlySet<string> {
  const chats = new Map<string, Set<number>>();
  const texts = db.all<{ fan_id: number; body: string }>(
    `SELECT fan_id, body FROM messages WHERE creator_id = ? AND ${OWN_VOICE}
     ORDER BY created_at DESC, id DESC LIMIT ${textsRead}`,
    [creatorId],
  );
  for (const { fan_id, body } of texts) {
    for (const word of body.toLowerCase().match(/\p{L}+/gu) ?? []) {
      chats.set(word, (chats.get(word) ?? new Set()).add(fan_id));
    }
  }
  // Even the most popular names are those of a few fans in a hundred.
  const many = Math.max(3, new Set(texts.map(({ fan_id }) => fan_id)).size / 15);
  return new Set([
    ...endearments,
    ...[...chats].filter(([, fans]) => fans.size >= many).map(([word]) => word),
  ]);
}

function wordsOf(name: string): string[] {
  const words = name.match(/[\p{L}\p{N}_]+/gu) ?? [];
  // Handles carry names as well: "marcus_92".
  const parts = words.flatMap((word) => [word, ...(word.match(/\p{L}+/gu) ?? [])]);
  return parts.filter((word) => /\p{L}/u.test(word) && (word.length > 2 || word === name));
}

/** The text as it could have gone to anybody. */
export function withoutNames(text: string, names: string | null, ordinary: ReadonlySet<string>): string {
  const words = [...new Set((names ?? '').split('\n').flatMap(wordsOf))];
  const isOrdinary = (word: string) => ordinary.has(word.toLowerCase());
  const rest = cutNames(
    cutNames(
      text,
      words.filter((word) => !isOrdinary(word)),
      'giu',
    ),
    // An ordinary word is a name only where it is written like one: "miss you Will".
    words.filter((word) => isOrdinary(word) && /^\p{Lu}\p{Ll}/u.test(word)),
    'gu',
    isInSentence,
  );
  return rest === text ? text : rest.replace(/^[\s,.!:;-]+/, '').trim();
}

/**
 * Cuts the names out, with the blanks and commas before them. Those are counted by hand: fans may send thousands in a
 * row, which an expression would try again from each one.
 */
function cutNames(
  text: string,
  names: readonly string[],
  flags: string,
  isName: (text: string, at: number) => boolean = () => true,
): string {
  if (!names.length) return text;
  const found = new RegExp(
    String.raw`(?<![\p{L}\p{N}_])@?(?:${names.join('|')})(?:'?s)?(?![\p{L}\p{N}_])`,
    flags,
  );
  let rest = '';
  let done = 0;
  for (const { 0: name, index } of text.matchAll(found)) {
    if (!isName(text, index)) continue;
    rest += text.slice(done, Math.max(done, endBefore(text, index, /[\s,]/)));
    done = index + name.length;
  }
  return rest + text.slice(done);
}

/** Where the characters before this place end that aren't such ones. */
function endBefore(text: string, at: number, such: RegExp): number {
  let end = at;
  while (end > 0 && such.test(text[end - 1]!)) end--;
  return end;
}

function isInSentence(text: string, at: number): boolean {
  const end = endBefore(text, at, /\s/);
  return end < at && /\p{Ll},?$/u.test(text.slice(Math.max(0, end - 3), end));
}

/**
 * The names of fans in texts of which nobody knows to whom they went, such as an operator's examples. Only what is
 * written like a name counts here, since among thousands of fans any word is somebody's.
 */
export function namesIn(db: Reader, creatorId: number, texts: readonly string[]): string {
  const written = texts.flatMap(
    (text) =>
      text.match(/\p{Lu}(?<=[\p{L}\p{N},]\s+\p{Lu})\p{Ll}{2,}(?![\p{L}\p{N}])|(?<=@)[\p{L}\p{N}_.-]+/gu) ??
      [],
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
