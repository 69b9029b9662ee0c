/*
 * Sends raw upgrade requests to a bare HTTP server, to see who gets each socket and whether the
 * server outlives broken ones.
 */
import { once } from 'node:events';
import { createServer } from 'node:http';
import { type AddressInfo, connect } from 'node:net';
import { expect, test } from 'vitest';
import { dispatchUpgrades } from './upgrades.ts';

test('WebSocket requests reach the owner of their path, unknown ones end, and a caller that breaks off harms nobody', async () => {
  const server = createServer((_request, response) => response.end('alive')).listen(0, '127.0.0.1');
  await once(server, 'listening');
  const { port } = server.address() as AddressInfo;
  let taken = 0;
  dispatchUpgrades(server, { '/mine': () => taken++ }, ['/theirs/']);
  const ask = (path: string) => {
    const socket = connect(port, '127.0.0.1');
    socket.write(`GET ${path} HTTP/1.1\r\nHost: x\r\nConnection: Upgrade\r\nUpgrade: websocket\r\n\r\n`);
    return socket;
  };

  // '/mine/too' ends too, since handlers match the whole path and only foreign entries match by
  // prefix.
  for (const path of ['/nope', '/mine/too', '__proto__']) await once(ask(path).resume(), 'close');
  const broken = [ask('/mine?a=b'), ask('/theirs/1')];
  // The query is cut off before the lookup, so '/mine?a=b' counts.
  await expect.poll(() => taken).toBe(1);
  // A reset makes the server's side of the socket emit an error.
  for (const socket of broken) socket.resetAndDestroy();
  expect(await (await fetch(`http://127.0.0.1:${port}`)).text()).toBe('alive');
  server.close();
});
