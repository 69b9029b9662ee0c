/**
 * Reads a typed sum of dollars as cents: "20", "$20", "12,5", "1,000.50" or "1 000 USD". Nothing typed is 0; null is
 * what can't be read for sure.
 */
export function readTypedCents(text: string): number | null {
  const typed = text.trim();
  if (/^[.,]?$/.test(typed)) return 0;
  const amount = typed
    .replace(/^(US\$|\$|USD)\s*|\s*(US\$|\$|USD)$/gi, '')
    .replace(/(?<=\d)[\s'’](?=\d{3}(?!\d))/g, '');
  const [, whole = '', decimals = ''] = (GROUPED.exec(amount) ?? PLAIN.exec(amount)) || [];
  if (!whole && !decimals) return null;
  return Math.round(Number(`${whole.replace(/[.,]/g, '') || 0}.${decimals || 0}`) * 100);
}

/** Points part thousands only where something else says so: "20.005" may be a slip of 20 dollars or of 20 thousand. */
const GROUPED =
  /^([1-9]\d{0,2}(?:(?:,\d{3})+(?=\.|$)|(?:\.\d{3})+(?=,)|(?:\.\d{3}){2,}(?=$)))(?:[.,](\d{0,2}))?$/;
const PLAIN = /^(\d*)(?:[.,](\d{0,2}))?$/;
