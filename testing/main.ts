/**
 * Starts the app by hand on the tests' stand-in of the Fansly site, with two creators and some chats:
 *
 *     node scripts/run.mjs stand-in
 *
 * The app's data lie in a folder of their own, and PORT is 3100 unless it is set. Without a display,
 * DOVRA_CAPTURE_STARTUP names a file for a picture of the window. What the terminal prints at the start says how to
 * sign in, and how to let fans write and buy.
 */
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { startDovra } from '../desktop/start.ts';
import { startFanslySite } from './fansly-site/site.ts';
import { fillWorld } from './fansly-site/sample-world.ts';

process.env.PORT ??= '3100';
process.env.DOVRA_USER_DATA_PATH ??= join(tmpdir(), 'dovra-on-stand-in');

const site = await startFanslySite();
const [creator] = fillWorld(site.world);
const [chat] = site.world.chatsOf(creator!);

console.log(`The site is a stand-in. Its creators sign in with these names and passwords:
${site.world.creators.map(({ username, password }) => `  ${username}: ${password}`).join('\n')}
A line typed here becomes a message of ${chat!.fan.displayName} to ${creator!.username}; "buy 15" buys for $15.`);

createInterface({ input: process.stdin }).on('line', (line) => {
  const dollars = /^buy ([\d.]+)$/.exec(line)?.[1];
  if (dollars) site.sell({ creator: creator!, fan: chat!.fan, cents: Number(dollars) * 100 }).everywhere();
  else if (line.trim()) site.world.write(chat!, chat!.fan, line);
});

await startDovra({ localSites: site.localSites, http: site.fetch });
