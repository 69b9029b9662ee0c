/*
 * Opens a real door on a loopback port and leads it to a fake service, an event emitter whose send
 * only records what it gets. The test then plays the service's part by emitting its message.
 */
import type { ChildProcess } from 'node:child_process';
import { EventEmitter, once } from 'node:events';
import { connect } from 'node:net';
import { expect, onTestFinished, test, vi } from 'vitest';
import { freePort } from '../../testing/free-port.ts';
import { createServiceDoor } from './door.ts';

test('a connection that was lost on its way to the service is cut when a later one arrives', async () => {
  const door = createServiceDoor();
  onTestFinished(() => door.close());
  const port = await freePort();
  await door.open(port);
  const send = vi.fn();
  const service = Object.assign(new EventEmitter(), { connected: true, send });
  door.leadTo(service as unknown as ChildProcess);

  const closed: string[] = [];
  for (const name of ['lost', 'arrived', 'on its way']) {
    const line = connect(port, '127.0.0.1', () => undefined).on('error', () => undefined);
    line.resume().on('close', () => closed.push(name));
    await once(line, 'connect');
    // Waiting until each socket has been passed on gives the names the numbers 1, 2 and 3 in this
    // order.
    await vi.waitFor(() => expect(send.mock.lastCall?.[1].remotePort).toBe(line.localPort));
  }
  // The second call's number is 2, so letGo(2) cuts 1 and 2 and stops at 3.
  service.emit('message', { type: 'connected', connection: send.mock.calls[1]![0] });
  // The service would have its own copy of the second one.
  await vi.waitFor(() => expect(closed.sort()).toEqual(['arrived', 'lost']));
  door.leadTo(null);
  await vi.waitFor(() => expect(closed).toContain('on its way'));
});
