import { ondiScriptMediaItems, type ScriptMediaItem } from '../../crm/scripts/script-media.ts';
import { findScript } from '../../crm/scripts/script-rows.ts';
import type { Reader } from '../../store/database.ts';
import type { AiAgentDraftRow } from '../../store/rows.ts';
import { recordedCustomMix } from './custom-mix-record.ts';

/** What a draft sells. */
export interface OndiResolvedOffer {
  /** None for a custom mix. */
  scriptId: number | null;
  title: string;
  priceCents: number;
  mediaItems: ScriptMediaItem[];
  isCustomMix: boolean;
}

export function ondiResolvedOffer(
  db: Reader,
  draft: AiAgentDraftRow,
  agencyId: number,
): OndiResolvedOffer | null {
  const script = findScript(db, draft.script_id, agencyId);
  if (script) {
    return {
      scriptId: script.id,
      title: script.title || 'PPV',
      priceCents: script.price_cents,
      mediaItems: ondiScriptMediaItems(script),
      isCustomMix: false,
    };
  }
  return draft.action === 'offer' ? recordedCustomMix(db, draft, agencyId) : null;
}
