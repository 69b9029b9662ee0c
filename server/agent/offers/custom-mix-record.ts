import { isRecord, recordOf, safeJson, toText } from '../../base/values.ts';
import { canonicalScriptMediaItems, scriptVaultScopeError } from '../../crm/scripts/script-media.ts';
import { normalizeScriptPriceCents } from '../../crm/scripts/script-values.ts';
import type { Reader } from '../../store/database.ts';
import type { AiAgentDraftRow } from '../../store/rows.ts';
import { type OndiCatalogScript, paidMedia } from './catalog.ts';
import type { OndiResolvedOffer } from './resolved-offer.ts';

// A custom mix is no stored script: what it sells stands only in the log of the generation that proposed it, beside
// the verdict on the draft. Nothing outside this module needs to know.

/** The log's text for a draft's verdict and the offer that comes with it. */
export const validationRecord = (verdict: object, offer: OndiCatalogScript | null): string =>
  JSON.stringify({
    ...verdict,
    offer: offer?.isCustomMix
      ? {
          title: offer.title,
          priceCents: offer.price_cents,
          mediaItems: offer.mediaItems,
          isCustomMix: true,
        }
      : null,
  });

/** The mix that a draft offers, as long as the creator's vault still has its media. */
export function recordedCustomMix(
  db: Reader,
  draft: AiAgentDraftRow,
  agencyId: number,
): OndiResolvedOffer | null {
  const log = db.value<string>(
    `SELECT validation_json FROM ai_generation_logs WHERE draft_id = ? AND agency_id = ?
     ORDER BY id DESC LIMIT 1`,
    [draft.id, agencyId],
  );
  const { offer } = recordOf(safeJson(log));
  if (!isRecord(offer) || offer.isCustomMix !== true) return null;
  const priceCents = normalizeScriptPriceCents(offer.priceCents);
  const mediaItems = paidMedia(canonicalScriptMediaItems(db, draft.creator_id, offer.mediaItems)).slice(0, 2);
  if (!priceCents || !mediaItems.length) return null;
  if (scriptVaultScopeError(db, agencyId, draft.creator_id, mediaItems) !== null) return null;
  return {
    scriptId: null,
    title: (toText(offer.title) || 'Ondi custom mix').slice(0, 120),
    priceCents,
    mediaItems,
    isCustomMix: true,
  };
}
