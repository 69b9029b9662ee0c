/*
 * Checks that the purchase import replaces inline pictures with their addresses, using a fake
 * service that keeps each posted report.
 */
import { expect, test } from 'vitest';
import { createPurchaseImport } from './purchase-import.ts';

test('a purchase is stored with the addresses of its previews, not with the pictures', async () => {
  const reports: any[] = [];
  const persist = createPurchaseImport({
    post: async (_path, report) => {
      reports.push(report);
      return { ok: true, status: 200, body: {} };
    },
  });
  const pictured = { thumbnailUrl: 'data:image/jpeg;base64,xx', thumbnailAddress: 'https://cdn.example/1' };
  // A picture with an address, one without, and no picture: the last two must both end as an empty
  // text.
  const items = [{ mediaId: '1', ...pictured }, { thumbnailUrl: 'data:image/png;base64,xx' }, {}];
  const purchase = { id: 'fansly-ppv:1:2', amountCents: 1500, media: { ...pictured, items } };
  await persist({ partition: null }, purchase);
  expect(reports).toMatchObject([
    {
      mediaThumbnailUrl: 'https://cdn.example/1',
      mediaItems: [
        { mediaId: '1', thumbnailUrl: 'https://cdn.example/1' },
        { thumbnailUrl: '' },
        { thumbnailUrl: '' },
      ],
    },
  ]);
  // `toMatchObject` ignores extra fields, so the whole report is searched for leftovers.
  expect(JSON.stringify(reports)).not.toMatch(/data:|thumbnailAddress/);
});
