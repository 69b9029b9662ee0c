/**
 * The sales agent's work in a creator's Fansly page: it reads the recent chats for the service, and sends one reply or
 * offer. Both are for the pilot creator alone.
 */
import { z } from 'zod';
import { isPilotCreator } from '../../shared/agent-pilot.ts';
import type { Clock } from '../../shared/clock.ts';
import type { PageOperationResult } from '../../shared/desktop-bridge.ts';
import { limitOndiMediaItems } from '../../shared/ondi-media.ts';
import type { FindFanslyPage } from '../fansly/find-page.ts';
import { pageWork, type DoPageWork } from '../fansly/page-work.ts';
import type { SessionHealth } from '../fansly/session-health.ts';
import type { Page } from '../platform/platform.ts';
import { notesOfStates, type WriteRuntimeLog } from '../runtime/log.ts';
import { failureOf, type ServiceClient } from '../service/client.ts';
import type { CreatorDirectory } from '../service/creators.ts';
import type { WindowChannels } from '../window/channels.ts';
import { flag, number, text, within } from '../window/fields.ts';

const syncRequest = z.object({ creatorId: text, force: flag, groupLimit: within(25, 100, 100) });
const given = z.unknown().optional();
const sendRequest = z.object({
  creatorId: text,
  groupId: text,
  platformFanId: text,
  text,
  action: given.transform((action) => (action === 'offer' ? 'offer' : 'reply')),
  priceCents: number.transform((cents) => Math.max(0, cents)),
  mediaItems: given.transform(limitOndiMediaItems),
  // What the order is about, for the page to compare with the chat.
  draftId: number,
  triggerKind: text,
  readMessages: z.array(z.string()).catch([]),
  orderedAt: text,
  silentSince: text,
  sendBefore: text,
  onlyLook: flag,
});

interface AgentRelayOptions {
  creators: CreatorDirectory;
  pilotHandle: string;
  findFanslyPage: FindFanslyPage;
  doPageWork: DoPageWork;
  sessionHealth: SessionHealth;
  service: Pick<ServiceClient, 'post'>;
  clock: Clock;
  log: WriteRuntimeLog;
}

export function answerAgentRequests(channels: WindowChannels, options: AgentRelayOptions): void {
  const { creators, pilotHandle, findFanslyPage, doPageWork, sessionHealth, service, clock, log } = options;
  const noteSync = notesOfStates((message) => log('sync', message));
  const noteRefusal = notesOfStates((message) => log('ondi-security', message));

  channels.answer('fansly:ondi-sync', syncRequest, async ({ creatorId, ...fields }) => {
    const page = pageOfPilot(creatorId, 'sync');
    if ('reason' in page) return page;
    return sync(Number(creatorId), page, fields);
  });

  channels.answer('fansly:ondi-send', sendRequest, async ({ creatorId, ...fields }) => {
    const page = pageOfPilot(creatorId, 'delivery');
    return 'reason' in page ? page : send(Number(creatorId), page, fields);
  });

  function pageOfPilot(creatorId: string, what: 'sync' | 'delivery'): Page | { ok: false; reason: string } {
    if (!/^\d+$/.test(creatorId)) return { ok: false, reason: 'invalid_creator' };
    const creator = creators.getCreatorById(Number(creatorId));
    if (!isPilotCreator(creator, pilotHandle)) {
      noteRefusal(
        `${what} ${creatorId}`,
        `Blocked Ondi ${what} for creator ${creatorId}, who isn't the pilot`,
      );
      // A creator who was added a moment ago is known at the next try.
      if (!creator) creators.refreshCreators().catch(() => undefined);
      return { ok: false, reason: 'ondi_creator_not_allowed' };
    }
    return findFanslyPage('', creatorId) ?? { ok: false, reason: 'fansly_session_unavailable' };
  }

  async function sync(
    creatorId: number,
    page: Page,
    fields: { force: boolean; groupLimit: number },
  ): Promise<PageOperationResult> {
    const start = clock.millis();
    const passed = () => clock.millis() - start;
    const scan = await doPageWork(page, 'ondi-sync', fields);
    sessionHealth.recordFanslyOperationResult(creatorId, scan, 'ondi_sync');
    if (scan.ok !== true) {
      const reason = scan.reason || pageWork['ondi-sync'].empty;
      noteSync(creatorId, `Ondi sync failed for creator ${creatorId} after ${passed()}ms: ${reason}`, reason);
      return scan;
    }

    try {
      const conversations = Array.isArray(scan.conversations) ? (scan.conversations as unknown[]) : [];
      const answer = await service.post(
        '/api/internal/ondi/messages',
        { creatorId, conversations, scannedAt: scan.scannedAt },
        page.partition?.name,
      );
      if (!answer.ok) {
        noteSync(
          creatorId,
          `Ondi sync persistence failed for creator ${creatorId} after ${passed()}ms: HTTP ${answer.status}`,
          `HTTP ${answer.status}`,
        );
        return { ok: false, reason: failureOf(answer, 'ondi sync') };
      }
      const groupsChecked = Number(scan.groupsChecked) || 0;
      const inboxRowsRead = Number(scan.inboxRowsRead) || 0;
      const { imported = 0, needsReply = 0 } = answer.body as { imported?: number; needsReply?: number };
      noteSync(
        creatorId,
        `Ondi sync completed for creator ${creatorId} in ${passed()}ms (${groupsChecked}/${inboxRowsRead} latest groups ` +
          `checked, ${imported} new messages, ${needsReply} need reply)`,
        `${needsReply} need reply`,
      );
      const durationMs = Number(scan.durationMs) || passed();
      return { ...answer.body, ok: true, groupsChecked, inboxRowsRead, durationMs };
    } catch (error) {
      const { message } = error as Error;
      noteSync(
        creatorId,
        `Ondi sync crashed for creator ${creatorId} after ${passed()}ms: ${message}`,
        message,
      );
      return { ok: false, reason: message || 'ondi_sync_failed' };
    }
  }

  async function send(
    creatorId: number,
    page: Page,
    fields: Omit<z.infer<typeof sendRequest>, 'creatorId'>,
  ): Promise<PageOperationResult> {
    const start = clock.millis();
    log('sync', `Ondi manual send started for creator ${creatorId} (${fields.action})`);
    const result = await doPageWork(page, 'ondi-send', fields);
    sessionHealth.recordFanslyOperationResult(creatorId, result, 'ondi_send');
    const passed = clock.millis() - start;
    const outcome = result.ok ? 'completed' : 'failed';
    const reason = result.ok ? '' : `: ${result.reason || 'unknown'}`;
    log('sync', `Ondi manual send ${outcome} for creator ${creatorId} after ${passed}ms${reason}`);
    return result;
  }
}
