import { expect, it } from 'vitest';
import type { PagePurchaseSignal } from '../../shared/fansly/purchase-text.ts';
import type { PageHost } from '../../shared/page-host.ts';
import type { Chat } from '../../testing/fansly-site/world.ts';
import { createFindFanNames } from '../chat/fan-names.ts';
import { createChatIdentities } from '../chat/identities.ts';
import type { PageContext } from '../context.ts';
import { fanslyApi } from '../testing/fansly-api.ts';
import { createTellBuyer } from './buyer.ts';

/** A page that shows no chats, of a creator with a new chat and one behind 150 others. */
function start() {
  const fansly = fanslyApi();
  const { world, ada, clock, finish } = fansly;
  for (let index = 0; index < 150; index += 1) world.openChat(ada, world.addFan({ username: `fan${index}` }));
  const oldChat = world.openChat(ada, world.addFan({ username: 'olga9', displayName: 'Olga' }));
  const page = fansly.openPage();
  const identities = createChatIdentities({ ...page, isMessagesView: () => false });
  const sent: PagePurchaseSignal[] = [];
  const tellBuyer = createTellBuyer({
    ...page,
    ...({ window: { location: {} }, document: {} } as Pick<PageContext, 'window' | 'document'>),
    shell: { send: (_channel, signal) => void sent.push(signal as PagePurchaseSignal) } as PageHost,
    identities,
    findFanNames: createFindFanNames({ ...page, identities }),
  });
  const tell = ({ groupId }: Chat, fanslyMediaId: string) =>
    finish(
      tellBuyer({ fingerprint: 'fansly:1', chatGroupId: groupId, fanslyMediaId, detectedAt: clock.now() }),
    );
  return { ...fansly, oldChat, sent, tell };
}

it('finds who has tipped in a chat that isn’t among the newest', async () => {
  const { tell, oldChat, world, sent } = start();
  await tell(oldChat, world.nextId());
  expect(sent).toMatchObject([{ chatAccountId: oldChat.fan.id, chatDisplayName: 'Olga' }]);
});

it.each([
  ['chat', { chatHandle: '@sam', chatDisplayName: 'Sam' }],
  ['oldChat', { chatHandle: 'olga9' }],
] as const)('tells the account that a medium names at once, and then its name (%s)', async (which, names) => {
  const { tell, ada, sent, [which]: chat } = start();
  const chatAccountId = chat.fan.id;
  await tell(chat, ada.offer(ada.addMedium().media, { whitelist: [{ accountId: chatAccountId }] }).id);
  expect(sent).toMatchObject([
    { chatAccountId, chatHandle: '' },
    { chatAccountId, ...names },
  ]);
});
