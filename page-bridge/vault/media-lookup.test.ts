/*
 * Checks what a lookup finds for a medium and how many requests that costs. `lookUp` puts one
 * medium at a simulated Fansly and other items into the vault's snapshot, then hands out `ask`.
 * That clears the request log before each lookup, so `requests` counts this one alone.
 */
import { expect, test } from 'vitest';
import { fanslyApi } from '../testing/fansly-api.ts';
import { createMediaLookup } from './media-lookup.ts';

function lookUp() {
  const fansly = fanslyApi();
  const { id: account, mediaId: file } = fansly.ada.addMedium({ filename: 'sea.jpg' });
  const items = [
    { id: 5, fansly_media_id: 'stored', account_media_id: 'a1', media_id: 'm1', title: 'Beach' },
    { title: 'Without any id' },
  ];
  const resolve = createMediaLookup({ ...fansly.openPage(), readVaultSnapshot: () => ({ items }) });
  const ask = async (item: object) => {
    fansly.log.clear();
    const found = await fansly.finish(resolve(item as Record<string, unknown>));
    return { ...found, requests: fansly.log.all.length };
  };
  return { ask, account, file };
}

test('a medium whose file is known needs no request', async () => {
  const { ask } = lookUp();
  expect(await ask({ media_id: 'm9', title: 'Sea' })).toMatchObject({
    mediaId: 'm9',
    title: 'Sea',
    requests: 0,
  });
  // The same stored item is found by its vault id and by the `id` of its row; the number 5 matches
  // as text.
  const stored = { accountMediaId: 'a1', mediaId: 'm1', title: 'Beach', requests: 0 };
  expect(await ask({ fanslyMediaId: 'stored' })).toMatchObject(stored);
  expect(await ask({ vault_item_id: 5 })).toMatchObject(stored);
});

test('any other is asked for by at most two of its ids', async () => {
  const { ask, account, file } = lookUp();
  expect(await ask({ fansly_media_id: account })).toMatchObject({
    ids: [account, file],
    accountMediaId: account,
    mediaId: file,
    title: 'sea.jpg',
    requests: 1,
  });
  // Nothing is found for 'x', so it is handed back as the account id, with the file left empty.
  expect(await ask({ fansly_media_id: 'x' })).toMatchObject({
    accountMediaId: 'x',
    mediaId: '',
    requests: 1,
  });
  // Two different ids without a result cost one request each.
  expect(await ask({ fansly_media_id: 'x', account_media_id: 'y' })).toMatchObject({
    mediaId: '',
    requests: 2,
  });
  expect(await ask({ title: 'Nothing' })).toMatchObject({ ids: [], mediaId: '', requests: 0 });
});
