import type { OndiDeliveryAction } from '../../../shared/agent.ts';
import type { Clock } from '../../base/clock.ts';
import { refuse } from '../../base/errors.ts';
import type { AnswerLeases, Claim, WorkspaceSync } from '../../base/ports.ts';
import type { Reader, Writer } from '../../store/database.ts';
import type { AiAgentDraftRow, FanRow } from '../../store/rows.ts';
import { requirePilot } from '../access.ts';
import { holdIfMinor } from '../drafts/age-hold.ts';
import { formatAgentDraft } from '../drafts/drafts.ts';
import { rejectDraft, rejectOndiDraftForPolicy } from '../drafts/policy.ts';
import { fanslyIdsOf } from '../drafts/read-messages.ts';
import type { Orders } from '../drafts/orders.ts';
import { unprovenDrafts } from '../drafts/unproven.ts';
import { paidMedia } from '../offers/catalog.ts';
import { ondiMediaKey, unavailableOndiMediaKeys } from '../offers/media-keys.ts';
import { ondiResolvedOffer } from '../offers/resolved-offer.ts';
import type { SettingsDeps } from '../settings/settings.ts';

export interface ActionDeps {
  db: Writer;
  clock: Clock;
  settings: SettingsDeps['settings'];
  workspaceSync: WorkspaceSync;
  claim: Claim;
  leases: AnswerLeases;
  orders: Orders;
}

export interface SendOrder {
  action: OndiDeliveryAction;
  /** None where nothing is to be sent. */
  takeBack?: () => void;
}

/**
 * The order to send a draft. Every message of the agent passes here, and whatever speaks against it is checked once
 * more; each refusal says why. While an earlier message of the chat is unproven, the order is to look for that one.
 * It may be given out once it is claimed.
 */
export function ondiDeliveryPayload(deps: ActionDeps, draft: AiAgentDraftRow, sessionId: number): SendOrder {
  const { db, orders } = deps;
  const agencyId = draft.agency_id;
  requirePilot(deps, draft.creator_id, agencyId);
  requireFreeChat(orders, draft.fan_id, sessionId);
  const [unproven] = unprovenDrafts(db, draft.fan_id);
  if (unproven && unproven.id !== draft.id) return orderToLook(db, unproven);
  const { action: kind } = formatAgentDraft(draft);
  if (kind !== 'reply' && kind !== 'offer') {
    refuse(409, 'Ondi leaves this conversation to a person. Answer it in Fansly.');
  }
  const refuseOutdated = () => {
    deps.workspaceSync.queueDesktopStateSync(agencyId);
    refuse(409, 'Ondi replaced an outdated PPV draft. Sync once to generate the corrected offer.');
  };
  if (rejectOndiDraftForPolicy(deps, draft)) refuseOutdated();
  const fan = findFan(db, draft);
  if (holdIfMinor(deps, fan, agencyId)) {
    refuse(409, 'This fan has told an age under 18. Ondi does not write to them.');
  }
  const offer = ondiResolvedOffer(db, draft, agencyId);
  if (kind === 'offer' && !offer) {
    refuse(409, 'Ondi could not verify the PPV media and price for this offer');
  }
  const taken = unavailableOndiMediaKeys(deps, draft.creator_id, draft.fan_id);
  if (offer && paidMedia(offer.mediaItems).some((item) => taken.has(ondiMediaKey(item)))) {
    rejectDraft(deps, draft, 'media_unavailable');
    refuseOutdated();
  }
  const action: OndiDeliveryAction = {
    ...orderFor(db, draft, fan),
    scriptId: offer?.scriptId ?? null,
    priceCents: offer?.priceCents ?? 0,
    mediaItems: (offer?.mediaItems ?? []) as OndiDeliveryAction['mediaItems'],
    customMix: offer?.isCustomMix ?? false,
  };
  return { action, takeBack: orders.note(draft, sessionId) };
}

/** The orders of one answer, once others know of them. */
export const withDeadline = (
  actions: readonly OndiDeliveryAction[],
  sendBefore: string,
): OndiDeliveryAction[] => actions.map((action) => (action.onlyLook ? action : { ...action, sendBefore }));

/** Refuses while another window may be writing there, on this machine or another. */
export function requireFreeChat(orders: Orders, fanId: number, sessionId: number): void {
  if (!orders.isTaken(fanId, sessionId)) return;
  refuse(409, 'Another window is just writing to this fan. Try again in a minute.');
}

/** Whether this draft's message has arrived after all. */
export const orderToLook = (db: Reader, draft: AiAgentDraftRow): SendOrder => ({
  action: { ...orderFor(db, draft, findFan(db, draft)), onlyLook: true },
});

function orderFor(db: Reader, draft: AiAgentDraftRow, fan: FanRow): OndiDeliveryAction {
  const { triggerKind, action } = formatAgentDraft(draft);
  return {
    draftId: draft.id,
    creatorId: draft.creator_id,
    fanId: draft.fan_id,
    groupId:
      fan.platform_group_id ?? refuse(409, 'Ondi needs one more Fansly sync before this reply can be sent'),
    platformFanId: fan.platform_fan_id,
    text: draft.body,
    action: action === 'offer' ? 'offer' : 'reply',
    triggerKind,
    triggerEventId: draft.trigger_event_id || null,
    triggerOfferId: draft.trigger_offer_id || null,
    scriptId: null,
    priceCents: 0,
    mediaItems: [],
    customMix: false,
    readMessages: fanslyIdsOf(draft),
    orderedAt: draft.ordered_at ?? '',
    silentSince:
      (triggerKind === 'purchase_followup' &&
        db.value<string>('SELECT created_at FROM events WHERE id = ?', [draft.trigger_event_id])) ||
      '',
    sendBefore: '',
    onlyLook: false,
  };
}

const findFan = (db: Reader, draft: AiAgentDraftRow): FanRow =>
  db.get<FanRow>('SELECT * FROM fans WHERE id = ?', [draft.fan_id])!;
