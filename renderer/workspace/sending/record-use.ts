import type { ScriptMediaItem, ScriptRow } from '../../../shared/scripts.ts';
import type { Service } from '../../shell/data/service.ts';
import type { OpenChat } from '../scripts/chat-scripts.ts';
import type { SentMessage } from './stage-result.ts';

export interface ScriptUse {
  script: ScriptRow;
  chat: OpenChat;
  body: string;
  priceCents: number;
  mediaItems: ScriptMediaItem[];
}

/**
 * Tells the service of a script that has gone out: first the offer, then the message that proves it sent. In the other
 * order the offer would wait for a message that is already known. False when nobody is signed in any more.
 */
export async function recordUse(
  service: Service,
  { script, chat: { creatorId, groupId, fan }, ...sent }: ScriptUse,
  message: SentMessage | undefined,
): Promise<boolean> {
  const displayName = fan.name || fan.handle;
  const { status } = await service.send(`/api/scripts/${script.id}/use`, {
    method: 'POST',
    body: {
      body: sent.body,
      creatorId,
      platformFanId: fan.accountId,
      fanHandle: fan.handle,
      fanDisplayName: displayName,
      priceCents: sent.priceCents,
      currency: 'USD',
      mediaItems: sent.mediaItems,
      deliveryStatus: 'prepared',
      attachmentIds: message?.attachmentIds ?? [],
    },
  });
  if (status === 401) return false;
  const group = message?.groupId || groupId;
  // Without the account a second fan of the same name would come into being.
  if (!message || !group || !fan.accountId) return true;
  await service.send('/api/messages/bulk', {
    method: 'POST',
    body: {
      creatorId,
      fan: { platformFanId: fan.accountId, handle: fan.handle, displayName, avatarUrl: fan.avatarUrl },
      messages: [
        {
          body: sent.body,
          direction: 'outbound',
          sourceHash: `fansly-message:${group}:${message.messageId}`,
          attachmentIds: message.attachmentIds,
        },
      ],
    },
  });
  return true;
}
