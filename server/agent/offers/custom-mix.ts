/*
 * Builds an offer of two single media picked from the catalogue by what the fan wrote. Each script
 * is broken into its paid media, which get a share of the script's price and a count of the fan's
 * words found in their titles. These candidates are merged by media key and ranked, and the best
 * two are priced together. The result has the shape of a catalogue script, so it can be offered
 * like one, but carries its media itself.
 */
import { safeJsonArray, toNumber, toText } from '../../base/values.ts';
import { canonicalScriptMediaItems, type ScriptMediaItem } from '../../crm/scripts/script-media.ts';
import { MAX_SCRIPT_PRICE_CENTS } from '../../crm/scripts/script-values.ts';
import type { Reader } from '../../store/database.ts';
import { type OndiCatalogScript, paidMedia } from './catalog.ts';
import { ondiMediaKey } from './media-keys.ts';

/** The custom mix has no row among the scripts; this id is far above theirs. */
const ONDI_CUSTOM_MIX_SCRIPT_ID = 2_147_483_000;

/**
 * The least that one medium adds to the price, however small its share.
 */
const leastShareCents = 500;
const leastPriceCents = 1500;
const stepCents = 500;
/**
 * Words of one or two letters are dropped by length and need no entry; entries must be lower case,
 * as the text is by then.
 */
const stopWords = new Set([
  'the',
  'and',
  'you',
  'this',
  'that',
  'och',
  'att',
  'det',
  'den',
  'har',
  'kan',
  'vill',
]);

interface Candidate {
  item: ScriptMediaItem;
  key: string;
  priceShareCents: number;
  matches: number;
  duration: number;
}

const durationOf = (item: ScriptMediaItem) => Math.max(0, toNumber(item.duration_seconds));

/** An offer of two single media that fit what the fan wrote, priced by their share of the scripts they come from. */
export function ondiCustomMixCandidate(
  db: Reader,
  scripts: readonly OndiCatalogScript[],
  blockedMediaKeys: ReadonlySet<string>,
  sourceBody: string,
): OndiCatalogScript | null {
  // The Unicode classes keep letters such as å and ö inside a word, and the set counts a repeated
  // word once.
  const wanted = [...new Set(sourceBody.toLocaleLowerCase('sv').split(/[^\p{L}\p{N}]+/u))].filter(
    (token) => token.length >= 3 && !stopWords.has(token),
  );
  const candidates = new Map<string, Candidate>();
  for (const script of scripts) {
    for (const candidate of candidatesOf(db, script, wanted)) {
      // The first script to hold a medium sets its price share and matches, so the order of the
      // scripts matters.
      if (!candidates.has(candidate.key) && !blockedMediaKeys.has(candidate.key)) {
        candidates.set(candidate.key, candidate);
      }
    }
  }
  // The key breaks the last ties, so the choice does not depend on the order of the scripts.
  const chosen = [...candidates.values()]
    .sort((a, b) => b.matches - a.matches || b.duration - a.duration || (a.key < b.key ? -1 : 1))
    .slice(0, 2);
  if (chosen.length < 2) return null;

  // Shares of 900 and 900 give 1800, which is rounded to 2000 below; 500 and 500 give 1000, which
  // is raised to 1500.
  const price = chosen.reduce((sum, { priceShareCents }) => sum + priceShareCents, 0);
  return {
    id: ONDI_CUSTOM_MIX_SCRIPT_ID,
    creator_id: scripts.find((script) => script.creator_id)?.creator_id ?? 0,
    title: 'Ondi custom mix',
    category: 'Ondi custom',
    body: '',
    price_cents: Math.min(
      MAX_SCRIPT_PRICE_CENTS,
      Math.max(leastPriceCents, Math.round(price / stepCents) * stepCents),
    ),
    sale_count: 0,
    revenue_cents: 0,
    use_count: 0,
    conversionRate: 0,
    revenuePerSendCents: 0,
    media_json: '[]',
    vault_item_id: null,
    preview_vault_item_id: null,
    mediaKeys: chosen.map(({ key }) => key),
    paidMediaCount: 2,
    originalPaidMediaCount: 2,
    mediaItems: chosen.map(({ item }) => ({ ...item, role: 'paid' })),
    totalDurationSeconds: chosen.reduce((sum, { duration }) => sum + duration, 0),
    mediaSummary: chosen.map(({ item }) =>
      (toText(item.title) || toText(item.custom_filename) || 'video').slice(0, 80),
    ),
    isCustomMix: true,
  };
}

function candidatesOf(db: Reader, script: OndiCatalogScript, wanted: string[]): Candidate[] {
  const items = paidMedia(canonicalScriptMediaItems(db, script.creator_id, safeJsonArray(script.media_json)));
  const total = items.reduce((sum, item) => sum + durationOf(item), 0);
  return items.map((item) => {
    const duration = durationOf(item);
    // Of a script at 3000 cents with media of 60 and 120 seconds, they get 1000 and 2000. A medium
    // without a duration gets an equal part instead, which also avoids dividing by a total of
    // zero.
    const share = duration > 0 ? duration / total : 1 / items.length;
    // The script's own title and category count for all its media. Matching is by substring, so
    // "lake" also finds "lakeside".
    const text = [script.title, script.category, toText(item.title), toText(item.custom_filename)]
      .join(' ')
      .toLocaleLowerCase('sv');
    return {
      item,
      key: ondiMediaKey(item),
      priceShareCents: Math.max(leastShareCents, Math.round(script.price_cents * share)),
      matches: wanted.filter((token) => text.includes(token)).length,
      duration,
    };
  });
}
