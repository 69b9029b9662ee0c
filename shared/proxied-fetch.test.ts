/*
 * Tries `proxiedFetch` with real servers on this machine: one plays the cloud, the other a proxy
 * that notes each name it is asked for and tunnels to the first. The noted names tell which
 * requests took the proxy. Another test gives a proxy address that can't be parsed.
 */
import { createServer } from 'node:http';
import { type AddressInfo, connect, type Socket } from 'node:net';
import { expect, onTestFinished, test, vi } from 'vitest';
import { proxiedFetch } from './proxied-fetch.ts';

/**
 * Port 0 lets the system pick a free one, which is known only once the server listens.
 */
async function listen(server: ReturnType<typeof createServer>): Promise<number> {
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  onTestFinished(() => {
    server.closeAllConnections();
    server.close();
  });
  return (server.address() as AddressInfo).port;
}

test('names outside are reached through the proxy alone, this machine without it', async () => {
  const port = await listen(createServer((_request, response) => response.end('the cloud')));
  const asked: (string | undefined)[] = [];
  const proxy = createServer().on('connect', ({ url }, socket: Socket) => {
    asked.push(url);
    // The tunnel ends at the cloud server whatever name was asked for, so `cloud.example` needn't
    // exist.
    const target = connect(port, '127.0.0.1', () => {
      socket.write('HTTP/1.1 200 OK\r\n\r\n');
      target.pipe(socket).pipe(target);
    });
    socket.on('error', () => target.destroy());
    target.on('error', () => socket.destroy());
  });
  const address = `127.0.0.1:${await listen(proxy)}`;

  const http = await proxiedFetch({ HTTPS_PROXY: address, http_proxy: `http://${address}` }, vi.fn());
  expect(await (await http('http://cloud.example/', { method: 'POST', body: 'x' })).text()).toBe('the cloud');
  expect(await (await http(new URL(`http://127.0.0.1:${port}/`))).text()).toBe('the cloud');
  expect(asked).toEqual(['cloud.example:80']);
  const plain = await proxiedFetch({ HTTP_PROXY: address }, vi.fn());
  // With `HTTP_PROXY` alone, an https address goes out directly and fails there; the proxy's list
  // must not grow.
  await expect(plain('https://cloud.example/')).rejects.toThrow();
  expect(asked).toHaveLength(1);
  expect(await proxiedFetch({ HTTP_PROXY: address, NO_PROXY: '*' }, vi.fn())).toBe(fetch);
});

test('a proxy that makes no sense is said, and stops nothing', async () => {
  const warn = vi.fn();
  expect(await proxiedFetch({ HTTPS_PROXY: 'http://:::' }, warn)).toBe(fetch);
  expect(warn).toHaveBeenCalledOnce();
});
