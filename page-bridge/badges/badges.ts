/** Shows beside each fan's name, in the list and above the open chat, what they have spent with the creator. */
import type { Timer } from '../../shared/clock.ts';
import type { ChatIdentities } from '../chat/identities.ts';
import type { OpenChat } from '../chat/open-chat.ts';
import type { PageContext } from '../context.ts';
import type { Gateway } from '../gateway/gateway.ts';
import { isMessagesView } from '../readers/chat.ts';
import { viewPage } from '../readers/page-view.ts';
import type { ReadFanEarningsPages } from '../scans/earnings-pages.ts';
import { injectFanSpendTagStyles, upsertFanSpendTag } from './drawing.ts';
import { createSpendLoads, type SpendLoads } from './spend-loads.ts';
import { activeConversationTagTarget, visibleConversationTagTargets } from './targets.ts';

/**
 * How old a spend may get before it is asked for again, by where it is shown. The old amount stays
 * on the page meanwhile.
 */
const REFRESH_MS = { list: 10 * 60_000, header: 2 * 60_000 };

export interface SpendBadges extends Pick<
  SpendLoads,
  'ingestFanSpendTagResponse' | 'refreshFanSpendTagAfterPurchase'
> {
  /** Draws after the delay; a later call takes the place of an earlier one. */
  scheduleFanSpendTagRender: (delayMs?: number) => void;
}

interface BadgeNeeds extends Pick<PageContext, 'document' | 'clock'> {
  gateway: Pick<Gateway, 'readFanslyApiHeaders' | 'hasAuthorization'>;
  identities: Pick<ChatIdentities, 'get' | 'all' | 'refreshMessagingIdentities'>;
  openChat: OpenChat;
  readFanEarningsPages: ReadFanEarningsPages;
}

/**
 * Drawing and loading feed each other: a pass draws the spends that are there and queues those
 * missing or too old, and a change in the loads schedules the next pass.
 */
export function createSpendBadges(needs: BadgeNeeds): SpendBadges {
  const { document, clock, identities, openChat } = needs;
  // onChange may only be called once createSpendLoads has returned: the function it leads to uses
  // `pending`, which is declared below and can't be read before.
  const loads = createSpendLoads({ ...needs, onChange: () => scheduleFanSpendTagRender() });
  let pending: Timer | undefined;
  // What the last pass drew. The next one finds by it what has to go.
  let shown = new Set<Element>();

  function scheduleFanSpendTagRender(delayMs = 90) {
    // A burst of calls ends in one pass, counted from the last call.
    pending?.cancel();
    pending = clock.after(delayMs, renderFanSpendTags);
  }

  function renderFanSpendTags() {
    const view = viewPage(document);
    const drawn = new Set<Element>();
    if (isMessagesView(view)) {
      injectFanSpendTagStyles(document);
      // Not waited for: this pass draws with the identities known so far.
      void identities.refreshMessagingIdentities();
      const header = activeConversationTagTarget(view, identities, openChat);
      // All is read before anything is drawn, or the page would be laid out anew for each fan.
      const targets = [...(header ? [header] : []), ...visibleConversationTagTargets(view, identities)];
      for (const target of targets) {
        const { accountId } = target.identity;
        const spend = loads.get(accountId);
        for (const element of spend ? upsertFanSpendTag(target, spend) : []) drawn.add(element);
        // A spend read three minutes ago is asked for again in the header, but not yet in the
        // list.
        if (!spend || clock.millis() - spend.cachedAt >= REFRESH_MS[target.placement]) {
          const priority = target.placement === 'header';
          loads.queueFanSpendTag(accountId, { force: Boolean(spend), priority });
        }
      }
    }
    // Takes away badges whose fan has left the view or whose label has moved. Outside the messages
    // nothing was drawn, so all of them go.
    for (const element of shown) if (!drawn.has(element)) element.remove();
    shown = drawn;
  }

  return { ...loads, scheduleFanSpendTagRender };
}
