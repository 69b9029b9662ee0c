/*
 * Feeds hand-built lists of chats and messages to the two finders, and expects an account only
 * where exactly one person besides the fan has written.
 */
import { expect, test } from 'vitest';
import { creatorInGroups, creatorInMessages } from './chat-owner.ts';

const [ada, sam, kim, max] = [1, 2, 3, 4].map((digit) => `10000000000000000${digit}`) as [
  string,
  string,
  string,
  string,
];

test.each([
  ['she wrote last to one of them', [sam, ada], ada],
  ['only fans wrote last', [sam, kim], ''],
  ['a third person writes in one of the chats', [max, ada], ''],
  ['a chat is empty', [null, ada], ada],
])('whose list of chats it is when %s', (_case, senders, expected) => {
  const chats = [sam, kim].map((fan, index) => ({ groupId: `9${index}`, partnerAccountId: fan }));
  // A null sender leaves the chat without a last message. It adds no account id, so the other chat
  // decides alone.
  const groups = senders.map((senderId, index) => ({
    id: `9${index}`,
    lastMessage: senderId && { senderId },
  }));
  expect(creatorInGroups({ response: { data: chats, aggregationData: { groups } } })).toBe(expected);
});

test('whose chat it is', () => {
  const chat = (...senders: string[]) => ({
    response: { messages: senders.map((senderId) => ({ senderId })) },
  });
  // Nobody but the fan, two others, or no answer at all: each gives empty.
  expect(
    [chat(sam, ada, ada), chat(sam), chat(sam, ada, max), null].map((one) => creatorInMessages(one, sam)),
  ).toEqual([ada, '', '', '']);
});
