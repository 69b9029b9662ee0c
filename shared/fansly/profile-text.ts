/** What the text of a Fansly page tells of the creator whose profile it shows. */
const HANDLE = /@[\w.-]{2,40}/;
const MULTIPLIERS: Readonly<Record<string, number>> = { k: 1e3, m: 1e6, b: 1e9 };

/** The first handle, with its "@". */
export const profileHandleIn = (text: string): string => HANDLE.exec(text)?.[0] ?? '';

export function parseProfileCount(number: string, suffix = ''): number {
  const value = Number(number.replaceAll(',', ''));
  return value > 0 ? Math.round(value * (MULTIPLIERS[suffix.toLowerCase()] ?? 1)) : 0;
}

export function extractProfileCounts(text: string) {
  const countOf = (word: string) => {
    const found = new RegExp(String.raw`(\d[\d,.]*)\s*([KMB])?\s*\+?\s+${word}\b`, 'i').exec(text);
    return found ? parseProfileCount(found[1]!, found[2]) : 0;
  };
  return { followersCount: countOf('Followers'), subscribersCount: countOf('Subscribers') };
}
