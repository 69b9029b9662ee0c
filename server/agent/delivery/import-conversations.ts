import type { RequestHandler } from 'express';
import type { Clock } from '../../base/clock.ts';
import { refuse } from '../../base/errors.ts';
import type { WorkspaceSync } from '../../base/ports.ts';
import { type JsonObject, recordOf, toNullableInt, toText } from '../../base/values.ts';
import { importMessages } from '../../crm/chats/messages.ts';
import type { Writer } from '../../store/database.ts';
import type { CreatorRow } from '../../store/rows.ts';
import { reconcileOndiDraftFromFanslyOutbound } from './reconcile.ts';

const mostConversations = 120;
const mostMessages = 300;

/** Takes in what the desktop shell read in a creator's Fansly inbox. */
export function createConversationImportRoute(deps: {
  db: Writer;
  clock: Clock;
  workspaceSync: WorkspaceSync;
}): RequestHandler {
  const { db, clock } = deps;

  return (request, response) => {
    const body = recordOf(request.body);
    const creator = db.get<CreatorRow>('SELECT * FROM creators WHERE id = ?', [
      toNullableInt(body.creatorId),
    ]);
    if (!creator) refuse(404, 'Creator not found');
    const conversations = listOf(body.conversations).slice(0, mostConversations);
    const sums = { needsReply: 0, imported: 0, reconciled: 0 };
    db.transaction(() => {
      for (const conversation of conversations) {
        const taken = importConversation(creator.id, conversation);
        sums.needsReply += taken.needsReply;
        sums.imported += taken.imported;
        sums.reconciled += taken.reconciled;
      }
    });
    deps.workspaceSync.queueDesktopStateSync(creator.agency_id);
    response.json({
      ok: true,
      agencyId: creator.agency_id,
      creatorId: creator.id,
      conversations: conversations.length,
      ...sums,
    });
  };

  function importConversation(creatorId: number, conversation: JsonObject) {
    const profile = recordOf(conversation.fan);
    const platformFanId = toText(profile.platformFanId).trim();
    if (!/^\d{8,30}$/.test(platformFanId)) return { needsReply: 0, imported: 0, reconciled: 0 };
    const groupId = toText(conversation.groupId).trim();
    const listed = listOf(conversation.messages).slice(-mostMessages);
    const messages = listed.map((message) => readMessage(message, groupId));
    const avatarUrl = toText(profile.avatarUrl);
    const { fan, inserted } = importMessages(
      db,
      creatorId,
      {
        platformFanId,
        handle: toText(profile.handle).slice(0, 100),
        displayName: toText(profile.displayName).slice(0, 120),
        avatarUrl: /^https:/i.test(avatarUrl) ? avatarUrl : '',
      },
      messages,
      clock.now(),
    );
    if (/^\d{6,30}$/.test(groupId)) {
      db.run('UPDATE fans SET platform_group_id = ? WHERE id = ?', [groupId, fan.id]);
    }
    const reconciled = messages
      .filter(({ direction }) => direction === 'outbound')
      .reduce(
        (sum, message) => sum + reconcileOndiDraftFromFanslyOutbound(deps, creatorId, fan.id, message),
        0,
      );
    return {
      needsReply: messages.at(-1)?.direction === 'inbound' ? 1 : 0,
      imported: inserted,
      reconciled,
    };
  }

  function readMessage(message: JsonObject, groupId: string) {
    const body = toText(message.body).trim().slice(0, 2000);
    const direction = message.direction === 'outbound' ? 'outbound' : 'inbound';
    const given = toText(message.createdAt);
    const sourceHash = toText(message.sourceHash) || `fansly-ondi:${groupId}:${direction}:${given}:${body}`;
    return {
      body,
      direction,
      createdAt: given || clock.now(),
      sourceHash: sourceHash.slice(0, 500),
      attachmentIds: message.attachmentIds,
    };
  }
}

const listOf = (value: unknown): JsonObject[] => (Array.isArray(value) ? value.map(recordOf) : []);
