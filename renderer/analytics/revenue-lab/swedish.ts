/*
 * Puts the service's English texts into Swedish for the insights, recommendations and waiting
 * times of a report. Insights are looked up by code and waiting times by id in tables, while
 * recommendations are told apart by id in the function itself. In each case a missing wording or
 * another language leaves the English text as it came, so a new code from the service still shows
 * something readable.
 */
import type {
  RevenueLabInsight,
  RevenueLabRecommendation,
  TextFigures,
} from '../../../shared/revenue-lab.ts';
import type { Language } from '../../shell/texts/texts.tsx';
import { money } from './format.ts';

// The service words its insights in English and hands their figures along, from which these are worded anew.

type Wording = (figures: TextFigures) => Pick<RevenueLabInsight, 'title' | 'body'>;

/**
 * Keyed by the insight's code. The defaults stand in for figures that are undefined, so a sentence
 * never shows that word; a null would pass through them.
 */
const insights: Record<string, Wording> = {
  start_clean_data: () => ({
    title: 'Börja samla ren PPV-data',
    body: 'Skicka prissatta scripts från Dovra. Revenue Lab kopplar framtida verifierade köp utan att gissa.',
  }),
  recovered_purchases: ({ purchases = 0, buyers = 0, revenueUsd = '0.00' }) => ({
    title: `${purchases} verifierade PPV-köp har återställts`,
    body: `${buyers} betalande kunder genererade ${revenueUsd} USD. Historisk scriptkoppling hålls separat tills ett exakt erbjudande kan matchas.`,
  }),
  identity_missing: ({ anonymousOffers = 0 }) => ({
    title: 'Kundidentitet saknas',
    body: `${anonymousOffers} utskick har registrerats, men inget kan ännu kopplas till en kund. Kör Fansly-skanningen för att återställa verifierad köphistorik.`,
  }),
  best_verified_ppv: ({ title = '–', purchases = 0, offers = 0, revenuePerOfferUsd = '0.00' }) => ({
    title: `Bäst verifierade PPV: ${title}`,
    body: `${purchases}/${offers} köp · ${revenuePerOfferUsd} USD per identifierat utskick.`,
  }),
  no_verified_winner: ({ identifiedOffers = 0 }) => ({
    title: 'Ingen verifierad vinnare ännu',
    body: `${identifiedOffers} kundkopplade utskick spåras, men inget köp har kunnat matchas säkert. Dovra utser inte en vinnare utan försäljning.`,
  }),
  attribution_learning: () => ({
    title: 'Kopplingen förbättras fortfarande',
    body: 'Vissa köp skedde utanför spårade PPV-erbjudanden i Dovra. Rekommendationerna använder bara matchningar som klarar säkerhetsreglerna.',
  }),
  early_signal: () => ({
    title: 'Tidig signal',
    body: 'Samla minst sju förberedda erbjudanden per script innan skillnader i konvertering betraktas som betydelsefulla.',
  }),
};

export function localizeRevenueInsight<Insight extends RevenueLabInsight | undefined>(
  insight: Insight,
  language: Language,
): Insight {
  const wording = insight && language === 'sv' ? insights[insight.code] : undefined;
  // Only title and body are replaced; the code, tone and figures stay. With `anonymousOffers: 4`
  // the body begins "4 utskick", and without any data the same sentence begins with 0.
  return wording ? { ...insight, ...wording(insight!.data ?? {}) } : insight;
}

/**
 * Unlike insights, the two kinds worded here also get a new `evidence` line. The result is a copy,
 * so the report's own object keeps its English text.
 */
export function localizeRevenueRecommendation(
  recommendation: RevenueLabRecommendation,
  language: Language,
): RevenueLabRecommendation {
  const { id, data = {} } = recommendation;
  if (language !== 'sv') return recommendation;
  if (id === 'content') {
    const { subject = 'det bäst säljande paketet', purchases = 0, medianPriceUsd = 0 } = data;
    return {
      ...recommendation,
      title: `Återanvänd strukturen bakom ”${subject}”`,
      body: `${purchases} verifierade köp med ett medianpris på ${medianPriceUsd} USD. Behåll paketet oförändrat när du provar en ny text.`,
      evidence: `${data.buyers ?? 0} köpare · ${data.itemCount ?? 1} medier`,
    };
  }
  if (id === 'price') {
    const {
      label = 'den starkaste prissignalen',
      purchases = 0,
      offers = 0,
      revenuePerOfferCents = 0,
    } = data;
    // The figure is in cents and may come as text, hence `Number` before `money`: 1250 becomes
    // $12.50. The sentences above it name amounts in USD that need no such step.
    return {
      ...recommendation,
      title: `Testa runt ${label}`,
      body: 'Priset hade starkast kombination av konvertering och intäkt per identifierat erbjudande bland prisnivåer med minst sju exponeringar. Det är en testpunkt, inte ett bevisat optimum.',
      evidence: `${purchases}/${offers} köp · ${money(Number(revenuePerOfferCents))} per erbjudande`,
    };
  }
  return recommendation;
}

/**
 * Only the ids whose English label holds words that need translating have to be here; the others
 * fall back to the label in `waitLabel`.
 */
const waits: Record<string, string> = { '1_7d': '1–7 dagar', over_7d: '> 7 dagar' };

export const waitLabel = ({ id, label }: { id: string; label: string }, language: Language) =>
  (language === 'sv' && waits[id]) || label;
