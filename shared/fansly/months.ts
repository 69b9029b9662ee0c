/** How a text names the current month, in the languages in which people use Fansly. */

const MONTH_WORDS =
  /\b(jan|feb|mar|apr|may|jun|jul|aug|sep|oct|nov|dec|januari|februari|mars|april|maj|juni|juli|augusti|september|oktober|november|december)\b/;

function currentMonthTokens(now: Date): string[] {
  const name = (locale: string, month: 'long' | 'short') =>
    now.toLocaleString(locale, { month }).toLowerCase();
  return [
    name('en-US', 'long'),
    name('sv-SE', 'long'),
    name('en-US', 'short'),
    String(now.getMonth() + 1),
    String(now.getFullYear()),
  ];
}

/** Any text with the current year passes, whatever its month. */
export function lineMatchesCurrentMonth(line: string, now: Date): boolean {
  const text = line.toLowerCase();
  if (!text.includes(String(now.getFullYear())) && !MONTH_WORDS.test(text)) return false;
  return currentMonthTokens(now).some((token) => token.length > 2 && text.includes(token));
}
