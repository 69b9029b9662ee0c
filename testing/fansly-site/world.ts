/**
 * All that the site knows: creators with their vault and income, fans, and the chats between them. Tests fill it and
 * read it; the API and the pages show it.
 *
 *     const ada = site.world.addCreator({ username: 'ada' });
 *     const sam = site.world.addFan({ username: 'sam', displayName: 'Sam' });
 *     const chat = site.world.openChat(ada, sam, { unread: 2 });
 *     site.world.write(chat, sam, 'Hi there');
 */
import { Creator, type Look } from './creator.ts';
import { type Account, type Attachment, type Message } from './records.ts';

export interface Chat {
  groupId: string;
  creator: Creator;
  fan: Account;
  unreadCount: number;
  /** The oldest first. */
  messages: Message[];
}

interface NewAccount {
  username: string;
  displayName?: string;
  followCount?: number;
}

export class World {
  readonly creators: Creator[] = [];
  readonly fans: Account[] = [];
  readonly chats: Chat[] = [];
  readonly #listeners = new Set<() => void>();
  #lastId = 700_000_000_000_000_000n;

  constructor(readonly now: () => number = Date.now) {}

  /** 18 digits, each greater than the last, and too close to each other for a number. */
  nextId(): string {
    return String((this.#lastId += 3n));
  }

  /** Tells the open pages that something they show has changed. */
  changed(): void {
    for (const listener of this.#listeners) listener();
  }

  onChange(listener: () => void): () => void {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  }

  addCreator({ look, ...account }: NewAccount & { look?: Partial<Look> }): Creator {
    const creator = new Creator(this, this.#account(account), look);
    this.creators.push(creator);
    return creator;
  }

  addFan(account: NewAccount): Account {
    const fan = this.#account(account);
    this.fans.push(fan);
    return fan;
  }

  openChat(creator: Creator, fan: Account, { unread = 0 } = {}): Chat {
    const chat = { groupId: this.nextId(), creator, fan, unreadCount: unread, messages: [] };
    this.chats.push(chat);
    this.changed();
    return chat;
  }

  /** A message of the fan's or the creator's, now or `at` another time (milliseconds). */
  write(
    chat: Chat,
    from: Account | Creator,
    content: string,
    { attachments = [] as Attachment[], at = this.now() } = {},
  ): Message {
    const message: Message = {
      id: this.nextId(),
      type: 1,
      groupId: chat.groupId,
      senderId: from.id,
      content,
      createdAt: Math.floor(at / 1000),
      attachments,
    };
    chat.messages.push(message);
    chat.messages.sort((a, b) => a.createdAt - b.createdAt);
    this.changed();
    return message;
  }

  /** A creator's chats, the one with the newest message first. */
  chatsOf(creator: Creator): Chat[] {
    const latest = ({ messages }: Chat) => messages.at(-1)?.createdAt ?? 0;
    return this.chats.filter((chat) => chat.creator === creator).sort((a, b) => latest(b) - latest(a));
  }

  account(id: string): Account | undefined {
    return this.fans.find((fan) => fan.id === id) ?? this.creators.find((one) => one.id === id)?.account;
  }

  #account({ username, displayName = username, followCount = 0 }: NewAccount): Account {
    const id = this.nextId();
    const avatar = { url: `https://cdn3.fansly.com/avatars/${id}.png` };
    return { id, username, displayName, avatar, followCount };
  }
}
