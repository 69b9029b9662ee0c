import type { FanIdentity } from '../chat/messaging-groups.ts';

/** The fan of a conversation, as the service takes them in. */
export interface ScannedFan {
  platform: 'fansly';
  platformFanId: string;
  handle: string;
  displayName: string;
  avatarUrl: string;
}

export const describeFan = ({ accountId, handle, displayName, avatarUrl }: FanIdentity): ScannedFan => ({
  platform: 'fansly',
  platformFanId: accountId,
  handle,
  displayName: displayName || handle,
  avatarUrl,
});
