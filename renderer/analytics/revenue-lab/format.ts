/*
 * Turns raw report values into the short texts the panels show: amounts in cents, fractions,
 * dates, price summaries and names. The functions are pure and keep no state. Amounts use US
 * dollar formatting in both languages, while labels and names follow the language.
 */
import type { RevenueLabPurchasedVariant } from '../../../shared/revenue-lab.ts';
import type { Calendar } from '../../../shared/calendar.ts';
import { formatInstant } from '../../shell/calendar.ts';
import type { Language, Texts } from '../../shell/texts/texts.tsx';

/**
 * Used for full dollar amounts only. With no minimum of decimals it would write 19.5 as "$19.5",
 * so money sends anything with odd cents to the other formatter.
 */
const whole = new Intl.NumberFormat('en-US', {
  style: 'currency',
  currency: 'USD',
  minimumFractionDigits: 0,
});
const exact = new Intl.NumberFormat('en-US', { style: 'currency', currency: 'USD' });

/** "$20", "$19.99" */
export const money = (cents = 0) => (cents % 100 === 0 ? whole : exact).format(cents / 100);

/**
 * A missing fraction gives a dash, which keeps "unknown" apart from a real 0, shown as "0%".
 */
export const percent = (fraction: number | null | undefined) =>
  typeof fraction === 'number' ? `${Math.round(fraction * 100)}%` : '—';

export const shortDate = (instant: string | undefined, calendar: Calendar, language: Language) =>
  formatInstant(instant, calendar, language, { month: 'short', day: 'numeric' }) || '—';

type Prices = Pick<
  RevenueLabPurchasedVariant,
  'minimumPriceCents' | 'maximumPriceCents' | 'purchases' | 'mostCommonPriceCents' | 'mostCommonPriceSales'
>;

/** At what price something sold: the one, the usual one, or from the lowest to the highest. */
export function revenueLabPriceLabel(variant: Prices, say: Texts['say']): string {
  // The cases are tried in this order. Sales at $10, $10 and $15 give "$10 most common (2/3)".
  // Sales at $10, $12 and $15 have no price that occurs twice, so they give "$10–$15 price range".
  const { minimumPriceCents, maximumPriceCents, mostCommonPriceCents, mostCommonPriceSales } = variant;
  if (minimumPriceCents === maximumPriceCents) {
    return `${money(minimumPriceCents)} ${say('per sale', 'per köp')}`;
  }
  if (mostCommonPriceSales > 1) {
    const share = `(${mostCommonPriceSales}/${variant.purchases})`;
    return `${money(mostCommonPriceCents)} ${say('most common', 'vanligast')} ${share}`;
  }
  return `${money(minimumPriceCents)}–${money(maximumPriceCents)} ${say('price range', 'prisintervall')}`;
}

const placeholders: Record<string, string> = {
  'Unverified fan': 'Overifierad kund',
  'Fansly customer': 'Fansly-kund',
  'Visible Fansly chat': 'Öppen Fansly-chatt',
  Creator: 'Modell',
};

/** A person's name; what the service calls somebody without one is translated. */
export const personName = (name: string, language: Language) =>
  language === 'sv' ? (placeholders[name.trim()] ?? name.trim()) : name;
