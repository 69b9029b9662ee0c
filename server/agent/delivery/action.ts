import type { OndiDeliveryAction } from '../../../shared/agent.ts';
import type { Clock } from '../../base/clock.ts';
import { refuse } from '../../base/errors.ts';
import type { WorkspaceSync } from '../../base/ports.ts';
import type { Writer } from '../../store/database.ts';
import type { AiAgentDraftRow, FanRow } from '../../store/rows.ts';
import { requirePilot } from '../access.ts';
import { holdIfMinor } from '../drafts/age-hold.ts';
import { formatAgentDraft } from '../drafts/drafts.ts';
import { rejectOndiDraftForPolicy } from '../drafts/policy.ts';
import { ondiResolvedOffer } from '../offers/resolved-offer.ts';
import type { SettingsDeps } from '../settings/settings.ts';

export interface ActionDeps {
  db: Writer;
  clock: Clock;
  settings: SettingsDeps['settings'];
  workspaceSync: WorkspaceSync;
}

/**
 * The order to send a draft. Every message of the agent passes here, and whatever speaks against it is checked once
 * more; each refusal says why.
 */
export function ondiDeliveryPayload(
  deps: ActionDeps,
  draft: AiAgentDraftRow,
  agencyId: number,
): OndiDeliveryAction {
  const { db } = deps;
  requirePilot(deps, draft.creator_id, agencyId);
  const { action } = formatAgentDraft(draft);
  if (action !== 'reply' && action !== 'offer') {
    refuse(409, 'Ondi leaves this conversation to a person. Answer it in Fansly.');
  }
  if (rejectOndiDraftForPolicy(deps, draft, agencyId)) {
    deps.workspaceSync.queueDesktopStateSync(agencyId);
    refuse(409, 'Ondi replaced an outdated PPV draft. Sync once to generate the corrected offer.');
  }
  const fan = db.get<FanRow>(
    `SELECT f.* FROM fans f JOIN creators c ON c.id = f.creator_id WHERE f.id = ? AND c.agency_id = ?`,
    [draft.fan_id, agencyId],
  );
  if (fan && holdIfMinor(deps, fan, agencyId)) {
    refuse(409, 'This fan has told an age under 18. Ondi does not write to them.');
  }
  if (!fan?.platform_group_id) refuse(409, 'Ondi needs one more Fansly sync before this reply can be sent');
  const offer = ondiResolvedOffer(db, draft, agencyId);
  if (action === 'offer' && !offer) {
    refuse(409, 'Ondi could not verify the PPV media and price for this offer');
  }
  return {
    draftId: draft.id,
    creatorId: draft.creator_id,
    fanId: draft.fan_id,
    groupId: fan.platform_group_id,
    platformFanId: fan.platform_fan_id,
    text: draft.body,
    action,
    triggerKind: formatAgentDraft(draft).triggerKind,
    triggerEventId: draft.trigger_event_id || null,
    triggerOfferId: draft.trigger_offer_id || null,
    scriptId: offer?.scriptId ?? null,
    priceCents: offer?.priceCents ?? 0,
    mediaItems: (offer?.mediaItems ?? []) as OndiDeliveryAction['mediaItems'],
    customMix: offer?.isCustomMix ?? false,
  };
}
