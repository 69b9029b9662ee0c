/** A picture of a clip that needs no network: two colours, a play sign and a caption. */
function buildPreviewThumbnail(caption: string, from: string, to: string): string {
  // The caption and colours are put into the markup as they are, so a caption must not contain "<"
  // or "&", which would break the XML and with it the picture.
  const image = [
    '<svg xmlns="http://www.w3.org/2000/svg" width="560" height="420" viewBox="0 0 560 420">',
    `<defs><linearGradient id="g" x1="0" y1="0" x2="1" y2="1"><stop stop-color="${from}"/><stop offset="1" stop-color="${to}"/></linearGradient></defs>`,
    '<rect width="560" height="420" fill="url(#g)"/>',
    '<circle cx="430" cy="72" r="110" fill="#fff" opacity=".12"/>',
    '<circle cx="90" cy="360" r="160" fill="#050914" opacity=".28"/>',
    '<path d="M248 138v146l119-73z" fill="#fff" stroke="#fff" stroke-width="16" stroke-linejoin="round" opacity=".92"/>',
    `<text x="28" y="382" fill="#fff" font-family="Arial" font-size="28" font-weight="700">${caption}</text>`,
    '</svg>',
  ];
  // Encoding is needed for more than spaces: the "#" in the colours and in "url(#g)" would
  // otherwise start a URL fragment and cut the image off.
  return `data:image/svg+xml,${encodeURIComponent(image.join(''))}`;
}

/**
 * Shared by the purchase data below and the chat stage, which adds a creatorId to it.
 */
export const previewFan = { displayName: 'Max', handle: '@max', avatarUrl: '' };

/**
 * The same shape serves in two places: a set lists its clips under media.items, whereas a single
 * purchase has one clip directly as its media.
 */
const clip = (accountMediaId: string, title: string, thumbnailUrl: string) => ({
  accountMediaId,
  title,
  kind: 'video',
  mimetype: 'video/mp4',
  thumbnailUrl,
});
/**
 * Common to all three purchases. The totals in the data are kept consistent by hand: 12_970 for
 * media, 4_200 for sets and 1_300 for tips make 18_470 cents. They cover eight activities, more
 * than the three listed, so the purchases alone don't add up to them.
 */
const verified = { verified: true, currency: 'USD' };
/**
 * For the two media purchases, which carry a message text. The tip spreads only the verified
 * fields and sets aggregated to true itself. Net amounts are 80 percent of the gross throughout,
 * as with 4_200 and 3_360, and a changed price needs its net and the totals changed too.
 */
const fromChat = { ...verified, source: 'fansly-message-api', aggregated: false };

/** What one fan has bought, as the customer history reads it. */
export const previewFanCommerce = {
  source: 'fansly-earnings-api',
  syncedAt: '2026-08-10T15:30:00.000Z',
  fan: previewFan,
  totals: {
    totalCents: 18_470,
    netTotalCents: 14_776,
    activityCount: 8,
    currency: 'USD',
    media: 12_970,
    media_set: 4_200,
    tip: 1_300,
  },
  purchases: [
    {
      ...fromChat,
      id: 'preview-paid-set',
      type: 'media_set',
      amountCents: 4_200,
      netAmountCents: 3_360,
      createdAt: '2026-08-09T20:14:00.000Z',
      messageText: 'A private set made just for you ✨',
      media: {
        itemCount: 2,
        items: [
          clip(
            'preview-video-one',
            'Private set · Part 1',
            buildPreviewThumbnail('PRIVATE SET · 01', '#7b2fe0', '#19284d'),
          ),
          clip(
            'preview-video-two',
            'Private set · Part 2',
            buildPreviewThumbnail('PRIVATE SET · 02', '#d63b9c', '#1d2759'),
          ),
        ],
      },
    },
    {
      ...fromChat,
      id: 'preview-paid-single',
      type: 'media',
      amountCents: 2_490,
      netAmountCents: 1_992,
      createdAt: '2026-08-04T18:42:00.000Z',
      messageText: 'You asked for this one 💙',
      media: clip(
        'preview-video-three',
        'Blue room',
        buildPreviewThumbnail('BLUE ROOM', '#1479c9', '#18162f'),
      ),
    },
    {
      ...verified,
      id: 'preview-tip',
      type: 'tip',
      aggregated: true,
      amountCents: 1_300,
      netAmountCents: 1_040,
      createdAt: '2026-08-03T12:00:00.000Z',
    },
  ],
};
