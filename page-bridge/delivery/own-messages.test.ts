/*
 * Feeds a thousand accepted messages through a fake shell and checks which ids are taken for one
 * chat and text.
 */
import { expect, test } from 'vitest';
import { systemClock } from '../../shared/clock.ts';
import { createOwnMessages } from './own-messages.ts';

test('after a thousand messages a send notes only those that could pass for it', () => {
  let tell: (message: unknown) => void = () => undefined;
  const shell = { on: (_channel: string, listener: typeof tell) => void (tell = listener) };
  const ownMessages = createOwnMessages({ clock: systemClock, shell } as never);
  for (let id = 1; id <= 1_000; id++) {
    const content = id % 100 === 0 ? 'Good  morning!' : `Message ${id}`;
    const answer = { status: 200, payload: { success: true, response: { id: String(id) } } };
    tell({ id, groupId: `chat${id % 200}`, content, answer });
  }
  // Multiples of 100 carry the greeting, but 200, 400 and so on went to `chat0`. The doubled space
  // doesn't matter, as both texts pass through `oneLine`.
  expect(ownMessages.takenIds('chat100', 'Good morning!')).toEqual(['100', '300', '500', '700', '900']);
});
