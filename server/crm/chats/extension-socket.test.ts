/*
 * Drives the extension socket of a started service over real WebSocket connections, with a small
 * client that reads messages one at a time. The tests share one service, owner, creator and fan.
 * The first expects an empty events table before it stores its own event, so it has to run before
 * anything else that stores one. Tabs registered for the shared fan are closed at the end of a
 * test, because an open one could receive a later test's draft.
 */
import { once } from 'node:events';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { WebSocket } from 'ws';
import { type Member, type TestService, startTestService } from '../../testing/test-service.ts';

let service: TestService;
let owner: Member;
let creatorId: number;
let fanId: number;
beforeAll(async () => {
  service = await startTestService();
  owner = service.owner();
  creatorId = service.creator(owner.agencyId);
  fanId = (await owner.post('/api/fans/identify', { creatorId, platformFanId: '123', handle: '@lark' })).body
    .id;
});
afterAll(() => service.stop());

/** A browser tab: it sends messages and hands out those it received, one by one. */
async function openTab(headers: Record<string, string> = { authorization: `Bearer ${owner.token}` }) {
  // Replacing the first 'http' also turns https into wss.
  const socket = new WebSocket(`${service.baseUrl.replace('http', 'ws')}/extension-ws`, { headers });
  const received: any[] = [];
  // Readers that came before their message. A message goes to the oldest reader first and is
  // queued if there is none, so this list and the queue are never both filled.
  const waiting: ((message: any) => void)[] = [];
  // Listens before the socket opens, so that a message sent right after the handshake is not
  // missed.
  socket.on('message', (data: Buffer) => {
    const message = JSON.parse(data.toString());
    const next = waiting.shift();
    if (next) next(message);
    else received.push(message);
  });
  const closed = new Promise<number>((resolve) => socket.on('close', resolve));
  // Rejects if the socket reports an error first, which is how a handshake answered with 403 makes
  // this function fail.
  await once(socket, 'open');
  const next = (): Promise<any> =>
    received.length ? Promise.resolve(received.shift()) : new Promise((resolve) => waiting.push(resolve));
  const send = (message: object) => socket.send(JSON.stringify(message));
  return {
    socket,
    closed,
    next,
    send,
    // Returns the next message, whatever it is, so nothing unread may be left over from earlier.
    ask(message: object) {
      send(message);
      return next();
    },
  };
}

const register = (payload: object = {}) => ({
  type: 'register-tab',
  requestId: 'r1',
  payload: { creatorId, platformFanId: '123', ...payload },
});
const eventOf = (capabilityNonce: unknown, payload: object = {}) => ({
  type: 'event',
  requestId: 'e1',
  capabilityNonce,
  payload: { type: 'tip', amountCents: 500, sourceHash: 'tip-1', fan: { platformFanId: '123' }, ...payload },
});

test('a tab reports only events of the chat it has registered for, with its latest nonce', async () => {
  const tab = await openTab();
  // Without a registration the nonce is not even looked at, so any value gets this code.
  expect(await tab.ask(eventOf('x'))).toMatchObject({ code: 'TAB_REGISTRATION_REQUIRED', requestId: 'e1' });
  // This creator belongs to another owner's agency, and the answer does not reveal that it exists.
  const stranger = service.creator(service.owner().agencyId);
  expect(await tab.ask(register({ creatorId: stranger }))).toMatchObject({ message: 'Creator not found' });
  // Registering again on the same socket replaces the nonce, so the first one is refused below.
  // Its 24 random bytes make 48 hex digits.
  const old = (await tab.ask(register())).capabilityNonce;
  const nonce = (await tab.ask(register())).capabilityNonce;
  expect(nonce).toMatch(/^[\da-f]{48}$/);

  // The first event has an outdated nonce. The others carry the valid one and name a wrong
  // creator, in either of two places, or a wrong fan. Leaving the fan out counts as a mismatch
  // too.
  const refused = [
    [eventOf(old), 'INVALID_TAB_CAPABILITY'],
    [eventOf(nonce, { creatorId: creatorId + 1 }), 'CREATOR_BINDING_MISMATCH'],
    [eventOf(nonce, { creator: { id: creatorId + 1 } }), 'CREATOR_BINDING_MISMATCH'],
    [eventOf(nonce, { fan: { platformFanId: '456' } }), 'FAN_BINDING_MISMATCH'],
    [eventOf(nonce, { fan: undefined }), 'FAN_BINDING_MISMATCH'],
  ] as const;
  for (const [message, code] of refused)
    expect(await tab.ask(message)).toMatchObject({ type: 'error', code });
  expect(service.db.value('SELECT COUNT(*) FROM events')).toBe(0);

  // The right id passes, but the handle that comes with it must not rename the stored creator. An
  // amount given as text is still counted as 500.
  const creator = { id: creatorId, handle: 'renamed' };
  expect(await tab.ask(eventOf(nonce, { creator, amountCents: '500' }))).toMatchObject({
    type: 'event:ack',
    requestId: 'e1',
    result: { inserted: true, fan: { id: fanId, total_spend_cents: 500 }, creator: { id: creatorId } },
  });
  expect(service.db.get("SELECT 1 FROM creators WHERE handle = 'renamed'")).toBeUndefined();
  // Broken JSON gets an error answer and does not close the socket.
  tab.socket.send('{');
  expect(await tab.next()).toMatchObject({ type: 'error', code: 'EVENT_INGESTION_ERROR' });
  tab.socket.close();
});

test('a draft goes to the tab first registered for the fan, and only its acknowledgement counts', async () => {
  const stage = () => owner.post(`/api/fans/${fanId}/draft`, { body: ' Hi there ' });
  expect((await stage()).status).toBe(409);
  // The tab without a fan registers first and would be picked if such tabs could take drafts. Of
  // the other two, the earlier registration wins.
  const [wide, first, second] = [await openTab(), await openTab(), await openTab()];
  await wide.ask(register({ platformFanId: undefined }));
  await first.ask(register());
  await second.ask(register());

  const answers = [stage(), stage()];
  const drafts = [await first.next(), await first.next()];
  expect(drafts[0]).toMatchObject({ type: 'draft', payload: { fanId, body: 'Hi there' } });
  // Two drafts for one fan within the same millisecond still differ, by the random end of their
  // ids.
  expect(drafts[0].requestId).not.toBe(drafts[1].requestId);
  // The second tab never received this draft, so its acknowledgement is ignored and the draft
  // stays pending.
  second.send({ type: 'draft:ack', requestId: drafts[1].requestId });
  first.send({ type: 'draft:ack', requestId: drafts[0].requestId });
  // The two requests may reach the service in either order, so it is unknown which of them was
  // confirmed.
  expect(await Promise.race(answers)).toMatchObject({
    status: 200,
    body: { staged: true, fan: { id: fanId } },
  });
  // Exactly the time allowed for an acknowledgement. It ends the draft that is still pending.
  service.clock.advance(5000);
  expect((await Promise.all(answers)).map(({ body }) => body.code)).toContain('draft_ack_timeout');

  const interrupted = stage();
  // Waits until the draft has arrived, so that the close interrupts a pending draft and not the
  // search for a tab.
  await first.next();
  first.socket.close();
  expect(await interrupted).toMatchObject({ status: 504, body: { code: 'extension_disconnected' } });
  wide.socket.close();
  second.socket.close();
});

test('only signed-in owners register, and their socket ends with their session', async () => {
  // The handshake succeeds without a session. The reason comes as a message, and then the socket
  // closes.
  const nobody = await openTab({});
  expect(await nobody.next()).toMatchObject({ code: 'AUTHENTICATION_REQUIRED' });
  expect(await nobody.closed).toBe(4401);

  // A manager may connect, even one assigned to this creator, but may not register a tab. The
  // refusal leaves the socket open until the session ends.
  const manager = service.member(owner.agencyId, 'manager', [creatorId]);
  const tab = await openTab({ cookie: `crm_session=${manager.token}` });
  expect(await tab.ask(register())).toMatchObject({ message: 'Workspace owner access is required' });
  service.service.sessions.endSession(manager.token);
  expect(await tab.closed).toBe(4401);
});

test('a page of another site is turned away, an oversized message ends the socket', async () => {
  const cookie = `crm_session=${owner.token}`;
  // The last origin ends in the right letters but is not a subdomain, and 'null' is a text that
  // browsers really send as an origin.
  for (const origin of ['https://evil.example', 'http://localhost:1', 'null', 'https://notfansly.com']) {
    await expect(openTab({ cookie, origin })).rejects.toThrow('403');
  }
  for (const origin of ['https://fansly.com', 'chrome-extension://abc', service.baseUrl]) {
    (await openTab({ cookie, origin })).socket.close();
  }
  const tab = await openTab();
  await tab.ask(register());
  // One byte above the limit. Close code 1009 stands for a message that is too big.
  tab.socket.send('x'.repeat(1024 * 1024 + 1));
  expect(await tab.closed).toBe(1009);
});
