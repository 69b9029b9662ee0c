/** How a text names months, in the languages in which people use Fansly. */

/** Their names, in lower case, by the number of the month. */
const names = Array.from({ length: 12 }, (_, month) =>
  ['en-US', 'sv-SE'].flatMap((locale) =>
    (['long', 'short'] as const).map((style) =>
      new Intl.DateTimeFormat(locale, { month: style, timeZone: 'UTC' })
        .format(Date.UTC(2026, month, 15))
        .replace('.', '')
        .toLowerCase(),
    ),
  ),
);
const anyName = [...new Set(names.flat())].sort((a, b) => b.length - a.length).join('|');
const named = new RegExp(String.raw`(?<!\p{L})(${anyName})(?!\p{L})`, 'gu');
const statement = new RegExp(String.raw`(?<!\p{L})(${anyName})\.?,? (\d{4})(?!\d)`, 'gu');

/**
 * Whether the line stands for the month of the day. One that names a month must name this one, and with its year if it
 * tells any; else the year is enough.
 */
export function lineMatchesMonth(line: string, today: string): boolean {
  const text = line.toLowerCase();
  const months = [...text.matchAll(named)].map(([, name]) => name!);
  const hasYear = text.includes(today.slice(0, 4));
  if (!months.length) return hasYear;
  return months.some((name) => isNameOf(name, today)) && (hasYear || !/(?<!\d)20\d\d(?!\d)/.test(text));
}

/** Where the text comes to a statement of another month than the day's; its length when it has none. */
export function startOfOtherMonth(text: string, today: string): number {
  const others = [...text.toLowerCase().matchAll(statement)].filter(
    ([, name, year]) => !(isNameOf(name!, today) && year === today.slice(0, 4)),
  );
  return others[0]?.index ?? text.length;
}

const isNameOf = (name: string, day: string) => names[Number(day.slice(5, 7)) - 1]!.includes(name);
