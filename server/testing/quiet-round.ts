import type { SignedIn } from './cloud-service.ts';
import type { TestService } from './test-service.ts';

/** A sale as the open chat's panel reports it, again each time that it reads the chat. */
export interface ReportedSale {
  creatorId: number;
  fan: { platformFanId: string; handle: string; displayName: string };
  sourceHash: string;
  amountCents: number;
  createdAt: string;
  media: number;
}

/** As long as those of a media host with signed addresses, and other ones at each reading. */
export const signedAddress = (medium: string, reading: number) =>
  `https://cdn.fansly.com/${medium}?Policy=${'p'.repeat(300)}&Signature=${String(reading).padStart(344, 's')}`;

export const saleReport = ({ media, ...sale }: ReportedSale, reading = 0) => {
  const mediaItems = Array.from({ length: media }, (_, index) => ({
    accountMediaId: `${sale.sourceHash.slice(-18)}${index}`,
    mediaId: `4${sale.sourceHash.slice(-17)}${index}`,
    title: `beach-${index}.mp4`,
    mimetype: 'video/mp4',
    mediaType: 2,
    kind: 'video',
    thumbnailUrl: signedAddress(String(index), reading),
  }));
  const messageText = 'I made this one for you, tell me what you like best about it';
  return {
    ...sale,
    type: 'purchase',
    currency: 'USD',
    rawText: messageText,
    fanslyMediaId: sale.sourceHash.slice(-18),
    mediaTitle: 'beach-0.mp4',
    mediaThumbnailUrl: mediaItems[0]?.thumbnailUrl,
    mediaItemCount: media,
    mediaItems,
    ppvCaption: messageText,
    messageText,
    suppressNotification: true,
    chatGroupId: '900000000000000000',
  };
};

let reading = 0;

/** All that the shell and the window tell of a creator whose chat is open, while nothing happens on Fansly. */
export async function passQuietRound(
  { shell, clock }: Pick<TestService, 'shell' | 'clock'>,
  window: SignedIn,
  sale: ReportedSale,
): Promise<void> {
  reading += 1;
  const { agencyId } = window;
  const { creatorId, fan, createdAt } = sale;
  const reference = { agencyId, creatorReference: { id: creatorId } };
  const told = { fromDay: '2026-03-01', until: clock.now() };
  const rows = [{ day: '2026-03-05', totals: { tipCents: 700 } }];
  const messages = [{ direction: 'outbound', body: 'see you', createdAt, sourceHash: 'fansly-message:1' }];
  const conversations = [{ groupId: '900000000000000000', fan, messages }];
  const calls: [from: 'shell' | 'window', path: string, body: object][] = [
    ['shell', '/api/revenue/snapshot/batch', { ...reference, told, rows }],
    ['shell', '/api/revenue/lifetime', { ...reference, lifetimeTotalCents: 700 }],
    ['shell', '/api/revenue/sync-complete', reference],
    ['shell', '/api/internal/creator-metrics', { creatorId, agencyId, followersCount: 70 + reading }],
    ['shell', `/api/internal/creators/${creatorId}/connection`, { source: `page ${reading}` }],
    ['shell', '/api/internal/purchase', saleReport(sale, reading)],
    ['shell', '/api/internal/ondi/messages', { creatorId, conversations }],
    [
      'window',
      '/api/fans/identify',
      { creatorId, ...fan, avatarUrl: signedAddress(fan.platformFanId, reading) },
    ],
    ['window', '/api/messages/bulk', { creatorId, fan, messages }],
    ['window', '/api/agent/cycle', { creatorId }],
    ['shell', '/api/cloud/sync', { agencyId }],
  ];
  for (const [from, path, body] of calls) {
    const { status } = await (from === 'shell' ? shell : window).post(path, body);
    if (status !== 200) throw new Error(`${path} answered ${status}`);
  }
}
