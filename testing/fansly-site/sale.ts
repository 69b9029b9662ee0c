/**
 * A sale, and the ways in which the site tells of it. Each can be used alone:
 *
 *     const sale = site.sell({ creator: ada, fan: sam, cents: 1500 });
 *     sale.toast();
 *     sale.everywhere();
 */
import type { Creator } from './creator.ts';
import type { Pages } from './pages.ts';
import type { Account, EarningKind, Message, Notification } from './records.ts';
import type { Sockets } from './sockets.ts';
import type { World } from './world.ts';

export interface SaleOptions {
  creator: Creator;
  fan: Account;
  cents: number;
  kind?: EarningKind;
  /** The priced message that the fan has paid for. */
  message?: Message;
}

export interface Sale {
  /** The income statistics. */
  ledger(): void;
  /** The list of notifications; the page doesn't hear of it by itself. */
  notification(): Notification;
  /**
   * A frame on the socket: the priced notification, an event without a price, a sentence, or bytes that say nothing.
   */
  socket(form?: 'priced' | 'event' | 'sentence' | 'binary'): void;
  balance(): void;
  toast(text?: string): void;
  /** The message's media count as bought by the fan, in the chat history too. */
  unlock(): void;
  everywhere(): void;
}

const notificationTypes: Record<EarningKind, number> = {
  media: 7001,
  mediaSet: 7002,
  tip: 7003,
  subscription: 7004,
  live: 7005,
};

export function createSale(
  { world, pages, sockets }: { world: World; pages: Pages; sockets: Sockets },
  { creator, fan, cents, kind = 'media', message }: SaleOptions,
): Sale {
  const chat = world.chats.find((candidate) => candidate.creator === creator && candidate.fan === fan);
  const record: Notification = {
    id: world.nextId(),
    type: notificationTypes[kind],
    correlationId: message?.attachments[0]?.contentId ?? world.nextId(),
    correlationGroupId: message?.groupId ?? chat?.groupId ?? world.nextId(),
    createdAt: world.now(),
    metadata: JSON.stringify({ accountMediaPrice: cents * 10 }),
  };
  const dollars = `$${(cents / 100).toFixed(2).replace(/\.00$/, '')}`;
  const sentence = {
    media: `${fan.displayName} has purchased your media for ${dollars}`,
    mediaSet: `${fan.displayName} has purchased your media for ${dollars}`,
    tip: `${fan.displayName} has tipped you ${dollars}`,
    subscription: `${fan.displayName} has subscribed to you for ${dollars}`,
    live: `${fan.displayName} has tipped you ${dollars}`,
  }[kind];

  const sale: Sale = {
    ledger: () => void creator.earn(kind, fan, cents),
    notification() {
      if (!creator.notifications.includes(record)) creator.notifications.unshift(record);
      world.changed();
      return record;
    },
    socket(form = 'priced') {
      const event = JSON.stringify({ type: 1, notification: { ...record, metadata: undefined } });
      const frames = {
        priced: record,
        event: { serviceId: 9, event },
        sentence,
        binary: Buffer.from([0, 1, 2, 3]),
      };
      sockets.send(creator, frames[form]);
    },
    balance() {
      creator.balanceCents += cents;
      world.changed();
    },
    toast: (text = sentence) => pages.toast(creator, { text }),
    unlock() {
      for (const { contentId } of message?.attachments ?? []) {
        for (const sold of [...creator.media, ...creator.bundles].filter(({ id }) => id === contentId)) {
          sold.purchased = true;
          if (!sold.whitelist.some(({ accountId }) => accountId === fan.id))
            sold.whitelist.push({ accountId: fan.id });
        }
      }
    },
    everywhere() {
      sale.unlock();
      sale.ledger();
      sale.notification();
      sale.socket('priced');
      sale.balance();
      sale.toast();
    },
  };
  return sale;
}
