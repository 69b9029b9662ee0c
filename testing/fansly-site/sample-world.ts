/*
 * Fills a world with two creators, each with a vault of 45 media, six fans with a chat and one
 * earning per fan. Names, amounts and ages follow from the loop counters, so only the world's own
 * clock and ids can vary. Fans and chats are made before the messages and earnings that refer to
 * them.
 */
import type { Creator } from './creator.ts';
import type { World } from './world.ts';

const fanNames = [
  'Sam',
  'Robin',
  'Kim Andersson',
  'Alexandra of the Very Long Display Name',
  'Jo',
  'Charlie',
];
const lines = [
  'Hi there',
  'How was your day?',
  'Loved the last set ❤️',
  'Are you live tonight?',
  'Thank you!',
];
const day = 86_400_000;

/** Two creators with vaults, chats and income, for people to look at. */
export function fillWorld(world: World): Creator[] {
  return ['ada', 'bea'].map((username, which) => {
    const creator = world.addCreator({ username, displayName: username, followCount: 12_480 });
    for (let number = 1; number <= 45; number++) {
      // Every ninth medium is a clip, which makes five. Multiples of three go to Messages, so all
      // the clips land there.
      const clip = number % 9 === 0;
      creator.addMedium({
        filename: clip ? `clip_${number}.mp4` : `IMG_${number}.jpg`,
        mimetype: clip ? 'video/mp4' : 'image/jpeg',
        album: number % 3 ? 'Posts' : 'Messages',
      });
    }
    for (const [index, displayName] of fanNames.entries()) {
      // The creator's index ends the username, so the two Sams are `sam0` and `sam1`.
      const fan = world.addFan({
        username: `${displayName.split(' ')[0]!.toLowerCase()}${which}`,
        displayName,
      });
      const chat = world.openChat(creator, fan, { unread: index % 2 });
      for (const [turn, line] of lines.entries()) {
        // The five lines lie ten minutes apart, the first 50 minutes and the last 10 minutes ago,
        // and each further fan's chat is one day older.
        const at = world.now() - (lines.length - turn) * 600_000 - index * day;
        world.write(chat, turn % 2 ? creator : fan, line, { at });
      }
      creator.earn(index % 2 ? 'tip' : 'media', fan, index * 2_500, world.now() - index * day);
      if (index < 3) creator.onlineFans.push(fan);
    }
    return creator;
  });
}
