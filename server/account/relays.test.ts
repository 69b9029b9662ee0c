import { afterAll, beforeAll, describe, expect, it } from 'vitest';
import { type CloudStandIn, startCloudStandIn } from '../../testing/cloud/stand-in.ts';
import { type Member, type TestService, startTestService } from '../testing/test-service.ts';

let outside: CloudStandIn;
let service: TestService;
let member: Member;

beforeAll(async () => {
  outside = await startCloudStandIn();
  // The blanks around the telemetry secret are deliberate: the header is later expected to hold it
  // trimmed.
  service = await startTestService({
    env: { ...outside.env, SUPPORT_APP_SECRET: 'support-1', DOVRA_TELEMETRY_INGEST_SECRET: ' telemetry-1 ' },
    http: fetch,
  });
  // Joins as a manager, which matters below where the request body claims to come from an owner.
  member = service.member(service.owner().agencyId);
});
afterAll(async () => {
  await service.stop();
  await outside.stop();
});

describe('diagnostics', () => {
  const telemetry = 'POST /api/admin/telemetry';
  // The newest relayed report. Being a function, it looks again after each request.
  const relayed = () => outside.callsTo(telemetry).at(-1)!;

  it('relays counts, a pseudonym and harmless fields, never words or names', async () => {
    const active = service.creator(member.agencyId);
    service.creator(member.agencyId);
    // Makes the first creator active and the other one inactive, for an expected count of one
    // active out of two.
    service.db.run(`UPDATE creators SET status = CASE id WHEN ? THEN 'active' ELSE 'inactive' END`, [active]);
    // A row with this platform id must not be counted: the table now holds three creators for the
    // agency, but the report says two.
    service.db.run(
      `INSERT INTO creators (agency_id, platform_creator_id, handle, display_name)
       VALUES (?, 'manual:default', '', '')`,
      [member.agencyId],
    );
    // Mixes what may leave with what may not. The message, the creator's id, `view` and `fan` must
    // all be gone from the relayed event.
    const event = {
      code: 'x'.repeat(200),
      message: 'Ada wrote to Eve',
      creatorId: 4,
      context: {
        reason: 'no <fan> named Eve',
        httpStatus: 502,
        priced: false,
        view: { name: 'inbox' },
        fan: 'Eve',
      },
    };
    expect((await member.post('/api/telemetry', { event, appVersion: '1.2.3' })).body).toEqual({ ok: true });
    expect(relayed().headers.authorization).toBe('Bearer telemetry-1');
    // `toEqual` rejects extra fields, so a leaked one fails the test. The code is cut from 200 to
    // 100 characters, and severity and category are filled in although the event has neither. In
    // the reason, each blank or bracket becomes one underscore, so ' <' turns into '__'.
    expect(relayed().body).toEqual({
      workspaceKey: expect.stringMatching(/^[0-9a-f]{32}$/),
      platform: process.platform,
      appVersion: '1.2.3',
      appBuild: '',
      creatorCount: 2,
      activeCreatorCount: 1,
      event: {
        severity: 'error',
        category: 'desktop',
        code: 'x'.repeat(100),
        context: { reason: 'no__fan__named_Eve', httpStatus: 502, priced: false },
      },
    });
    const { workspaceKey } = relayed().body;
    // A second report from the same agency has the same key, and a missing event is sent as null.
    await member.post('/api/telemetry', {});
    expect(relayed().body).toMatchObject({ workspaceKey, event: null });
    // This owner belongs to a new agency, so the key must differ.
    await service.owner().post('/api/telemetry', {});
    expect(relayed().body.workspaceKey).not.toBe(workspaceKey);
  });

  it("passes the endpoint's refusal on and tells an outage apart", async () => {
    outside.next(telemetry, { status: 422, body: { error: 'Unknown category' } });
    expect(await member.post('/api/telemetry')).toMatchObject({
      status: 422,
      body: { error: 'Unknown category' },
    });
    // An outage is marked as retryable, unlike the refusal above, which keeps its own status and
    // text.
    outside.next(telemetry, { drop: 'before' });
    expect(await member.post('/api/telemetry')).toMatchObject({ status: 503, body: { retryable: true } });
  });
});

describe('support', () => {
  it('sends the message with the identity of the session, not the one in the body', async () => {
    outside.next('POST /api/support/chat', { body: { threadId: 't-1', reply: 'Hello' } });
    // The context claims another agency and a higher role. Both must be replaced by what the
    // session says, while the harmless `view` goes through.
    const answer = await member.post('/api/support/chat', {
      message: ' Help ',
      clientContext: { view: 'inbox', agencyId: '999', userRole: 'owner' },
    });
    expect(answer.body).toEqual({ threadId: 't-1', reply: 'Hello' });
    const { headers, body } = outside.callsTo('POST /api/support/chat').at(-1)!;
    expect(headers['x-dovra-support-secret']).toBe('support-1');
    // The message arrives trimmed, a missing thread id becomes an empty string, and numeric ids
    // are sent as strings.
    expect(body).toEqual({
      message: 'Help',
      threadId: '',
      userId: String(member.userId),
      userEmail: member.email,
      clientContext: {
        view: 'inbox',
        localUserId: String(member.userId),
        userRole: 'manager',
        agencyId: String(member.agencyId),
        agencyName: 'Northern Lights',
      },
    });
  });

  it('reads a thread as the signed-in user', async () => {
    // %26 is an encoded "&". The relay has to encode it again, or the endpoint would read the
    // thread id as 'a' followed by a second parameter.
    expect((await member.get('/api/support/messages?threadId=a%26b')).body).toEqual({ messages: [] });
    const { headers, query } = outside.callsTo('GET /api/support/messages').at(-1)!;
    expect(query).toEqual({ threadId: 'a&b' });
    expect(headers).toMatchObject({
      'x-dovra-support-secret': 'support-1',
      'x-dovra-user-id': String(member.userId),
      'x-dovra-user-email': member.email,
    });
  });

  it('names users with an address beyond Latin letters', async () => {
    const user = service.owner();
    // `fetch` rejects header values with characters beyond Latin-1, so this address can't be sent
    // as it is.
    service.db.run('UPDATE users SET email = ? WHERE id = ?', ['аня@example.com', user.userId]);
    expect((await user.get('/api/support/messages?threadId=t')).status).toBe(200);
    const { headers } = outside.callsTo('GET /api/support/messages').at(-1)!;
    // The header carries the UTF-8 bytes as one Latin-1 character each. Turning them back into
    // bytes and decoding those restores the address.
    expect(Buffer.from(headers['x-dovra-user-email'] as string, 'latin1').toString()).toBe('аня@example.com');
  });

  it('answers its own sentences when something is missing or the endpoint fails', async () => {
    expect((await member.post('/api/support/chat', { message: ' ' })).status).toBe(400);
    expect((await member.get('/api/support/messages')).status).toBe(400);
    // Unlike telemetry, support hides the endpoint's status and text: a refusal and a lost
    // connection both become 502 with a sentence of the service's own.
    outside.next('POST /api/support/chat', { status: 400, body: { error: 'inner workings' } });
    outside.next('GET /api/support/messages', { drop: 'before' });
    for (const answer of [
      await member.post('/api/support/chat', { message: 'Help' }),
      await member.get('/api/support/messages?threadId=t'),
    ]) {
      expect(answer).toMatchObject({ status: 502, body: { error: expect.stringMatching(/unavailable/) } });
    }
  });
});

it('keeps both relays off without their secrets', async () => {
  const bare = await startTestService({ env: outside.env, http: fetch });
  try {
    const owner = bare.owner();
    const before = outside.calls.length;
    expect(await owner.post('/api/telemetry')).toMatchObject({ status: 503, body: { disabled: true } });
    expect((await owner.post('/api/support/chat', { message: 'Help' })).status).toBe(503);
    expect((await owner.get('/api/support/messages?threadId=t')).status).toBe(503);
    expect(outside.calls).toHaveLength(before);
  } finally {
    await bare.stop();
  }
});
