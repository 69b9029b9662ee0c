import { afterAll, beforeAll, beforeEach, expect, it } from 'vitest';
import { type CloudStandIn, startCloudStandIn } from '../../testing/cloud/stand-in.ts';
import { sessionCookie } from '../testing/cloud-service.ts';
import { type Member, type TestService, caller, startTestService } from '../testing/test-service.ts';

let outside: CloudStandIn;
let service: TestService;
let owner: Member;

beforeAll(async () => {
  outside = await startCloudStandIn();
  service = await startTestService({ env: outside.env, http: fetch });
  // Standing success for both routes, so a test needs to queue only the refusals it wants to see.
  for (const route of ['PATCH /profile', 'PATCH /language']) outside.always(route, { body: {} });
});
afterAll(async () => {
  await service.stop();
  await outside.stop();
});
// `void` makes the hook return undefined, because Vitest takes a function returned from
// `beforeEach` for a cleanup.
beforeEach(() => void (owner = service.owner()));

const slugOf = (agencyId: number) =>
  service.db.value<string>('SELECT slug FROM agencies WHERE id = ?', [agencyId]);
/**
 * The padded name and the upper-case email make a plain call test trimming and case folding too.
 * `more` is spread last, so it replaces single fields of an otherwise valid form.
 */
const update = (member: Member, more: object = {}) =>
  member.patch('/api/auth/profile', {
    displayName: ' Ada ',
    email: member.email.toUpperCase(),
    agencyName: 'Northern Lights',
    ...more,
  });

it('changes the cloud account first, then the name here', async () => {
  outside.next('PATCH /profile', { status: 409, body: { error: 'Taken elsewhere' } });
  expect(await update(owner)).toMatchObject({ status: 409, body: { error: 'Taken elsewhere' } });
  // The lost connection brings no status of its own and must come out as 503.
  outside.next('PATCH /profile', { drop: 'before' });
  expect((await update(owner)).status).toBe(503);
  // Neither failure may leave a trace: the name is still the one the owner was created with.
  expect(service.db.value('SELECT display_name FROM users WHERE id = ?', [owner.userId])).toBe('owner');

  expect(await update(owner)).toMatchObject({
    status: 200,
    body: {
      authenticated: true,
      user: { displayName: 'Ada', email: owner.email },
      agency: { role: 'owner' },
    },
  });
  // The two failed attempts are recorded as well, hence the last call. It carries the owner's own
  // session token and the cleaned values.
  expect(outside.callsTo('PATCH /profile').at(-1)).toMatchObject({
    token: owner.token,
    body: { displayName: 'Ada', email: owner.email, agencyName: 'Northern Lights' },
  });
});

it('lets an account that only lives here change without the cloud, which doesn’t know its session', async () => {
  // The owner's session was made here and not by a cloud login, so the 401 is ignored and the
  // change is stored.
  outside.next('PATCH /profile', { status: 401, body: { error: 'No session' } });
  expect((await update(owner)).body.user.displayName).toBe('Ada');
  outside.next('PATCH /language', { status: 401, body: { error: 'No session' } });
  const { body } = await owner.patch('/api/auth/language', { preferredLanguage: 'sv' });
  expect(body.user.preferredLanguage).toBe('sv');
});

it('changes nothing when the cloud refuses a session that it gave out', async () => {
  outside.account({ email: 'eve@example.com' });
  const login = await service.stranger.post('/api/auth/login', {
    email: 'eve@example.com',
    password: 'correct horse battery',
  });
  // Eve's session comes from a login that the cloud answered, so the same 401 now counts as a
  // refusal.
  const eve = caller(service.baseUrl, { cookie: `crm_session=${sessionCookie(login.headers)}` });
  const change = { displayName: 'Eva', email: 'eve@example.com', agencyName: 'Eva' };
  for (const [route, body] of [
    ['profile', change],
    ['language', { preferredLanguage: 'sv' }],
  ] as const) {
    outside.next(`PATCH /${route}`, { status: 401, body: { error: 'Signed out elsewhere' } });
    expect(await eve.patch(`/api/auth/${route}`, body)).toMatchObject({
      status: 401,
      body: { error: 'Signed out elsewhere' },
    });
  }
  // Name and language are as they were after the login, not the 'Eva' and 'sv' that were refused.
  expect((await eve.get('/api/auth/me')).body.user).toMatchObject({
    displayName: 'Ada',
    preferredLanguage: 'en',
  });
});

it('renames the agency for its owner alone, and keeps its slug while the name stays', async () => {
  const before = slugOf(owner.agencyId);
  const manager = service.member(owner.agencyId);
  // Sends the name that the agency already has, which must not produce a new slug.
  await update(owner);
  // A manager's agency name is ignored, so this call leaves the slug alone too.
  await update(manager, { agencyName: 'Mine now' });
  expect(slugOf(owner.agencyId)).toBe(before);

  // The elements are awaited in order: the first agency takes 'polar-night', and the second finds
  // it taken and gets the suffix.
  const answers = [
    await update(owner, { agencyName: 'Polar Night' }),
    await update(service.owner(), { agencyName: 'Polar Night' }),
  ];
  expect(answers.map(({ body }) => body.agency.slug)).toEqual(['polar-night', 'polar-night-2']);
});

it('refuses incomplete forms and another address', async () => {
  const cases: [object, number, string][] = [
    [{ displayName: ' ' }, 400, 'Your name is required'],
    [{ email: 'ada' }, 400, 'A valid email is required'],
    [{ agencyName: '' }, 400, 'Agency name is required'],
    [
      { email: 'new@example.com' },
      409,
      'Email changes require a verified account-recovery request. Contact Dovra support.',
    ],
  ];
  for (const [change, status, error] of cases) {
    expect(await update(owner, change)).toMatchObject({ status, body: { error } });
  }
});

it('speaks Swedish when asked to, else English', async () => {
  for (const [preferredLanguage, stored] of [
    ['SV', 'sv'],
    ['de', 'en'],
  ]) {
    const { body } = await owner.patch('/api/auth/language', { preferredLanguage });
    expect(body.user.preferredLanguage).toBe(stored);
  }
  // The loop above ended with 'en' stored, so finding 'en' again shows that the refused 'sv' was
  // not written.
  outside.next('PATCH /language', { status: 500, body: {} });
  expect((await owner.patch('/api/auth/language', { preferredLanguage: 'sv' })).status).toBe(500);
  expect(service.db.value('SELECT preferred_language FROM users WHERE id = ?', [owner.userId])).toBe('en');
});

it('asks no cloud where none is set', async () => {
  const alone = await startTestService();
  try {
    const user = alone.owner();
    expect((await update(user)).body.user.displayName).toBe('Ada');
    expect((await user.patch('/api/auth/language', { preferredLanguage: 'sv' })).status).toBe(200);
  } finally {
    await alone.stop();
  }
});
