import { afterAll, beforeAll, beforeEach, describe, expect, it } from 'vitest';
import { hashPassword } from '../auth/passwords.ts';
import { type CloudStandIn, startCloudStandIn } from '../../testing/cloud/stand-in.ts';
import { type Member, type TestService, startTestService } from '../testing/test-service.ts';
import { publicAuditMetadata } from './audit-log.ts';

const password = 'the password of the owner';
/**
 * Hashed once and stored for each owner, so the tests know a password that fits; the export test
 * also searches its document for this very text.
 */
const passwordHash = hashPassword(password);
let outside: CloudStandIn;
let service: TestService;
let owner: Member;

beforeAll(async () => {
  outside = await startCloudStandIn();
  service = await startTestService({
    env: { ...outside.env, EMAIL_PROVIDER: 'resend', RESEND_API_KEY: 'key-1' },
    http: fetch,
  });
});
afterAll(async () => {
  await service.stop();
  await outside.stop();
});
beforeEach(() => {
  owner = service.owner();
  service.db.run('UPDATE users SET password_hash = ? WHERE id = ?', [passwordHash, owner.userId]);
});

const slugOf = ({ agencyId }: Member) =>
  service.db.value<string>('SELECT slug FROM agencies WHERE id = ?', [agencyId])!;

describe('export', () => {
  it('holds the people and the workspace, and nothing that signs anybody in', async () => {
    const manager = service.member(owner.agencyId);
    service.creator(owner.agencyId, 'luna');
    const answer = await owner.get('/api/privacy/export');
    expect(answer.headers.get('content-disposition')).toBe(
      `attachment; filename="dovra-${slugOf(owner)}-export.json"`,
    );
    expect(answer.body).toMatchObject({
      schemaVersion: 1,
      requestedBy: { email: owner.email },
      agency: { slug: slugOf(owner), selectedPlatforms: ['fansly'], onboardingCompleted: false },
      members: [
        { user: { email: owner.email }, role: 'owner', status: 'active' },
        { user: { email: manager.email }, role: 'manager' },
      ],
      workspace: { creators: [{ handle: '@luna' }] },
    });
    // Access rules between people and creators stay out of the workspace part, though the creator
    // itself is in it.
    expect(answer.body.workspace).not.toHaveProperty('creatorAccess');
    expect(JSON.stringify(answer.body)).not.toContain(passwordHash);
    expect((await manager.get('/api/privacy/export')).status).toBe(403);
  });
});

describe('deletion', () => {
  // A request that would succeed as it stands; each test overrides single fields. The blanks
  // around the slug show that the confirmation is trimmed before it is compared.
  const remove = (more: object = {}) =>
    owner.post('/api/privacy/delete-agency', {
      password,
      confirmation: ` ${slugOf(owner)} `,
      acknowledgePermanent: true,
      ...more,
    });
  // The table name is put straight into the SQL, as a name can't be a bound parameter; the type
  // limits it to these two.
  const exists = (table: 'agencies' | 'users', id: number) =>
    service.db.get(`SELECT 1 FROM ${table} WHERE id = ?`, [id]) !== undefined;

  it('tells every member, then removes the agency and those who belong to no other', async () => {
    const manager = service.member(owner.agencyId);
    const elsewhere = service.owner('Elsewhere');
    // This person now belongs to two agencies, which is the case that must outlive the deletion of
    // one.
    service.db.run(`INSERT INTO agency_memberships (agency_id, user_id, role) VALUES (?, ?, 'manager')`, [
      owner.agencyId,
      elsewhere.userId,
    ]);
    const creatorId = service.creator(owner.agencyId);
    const before = outside.callsTo('POST /emails').length;

    const answer = await remove();
    expect(answer).toMatchObject({ status: 200, body: { ok: true, deleted: true } });
    expect(answer.headers.get('set-cookie')).toMatch(/^crm_session=;/);
    const told = outside.callsTo('POST /emails').slice(before);
    expect(new Set(told.map(({ body }) => body.to))).toEqual(
      new Set([owner.email, manager.email, elsewhere.email]),
    );
    expect(exists('agencies', owner.agencyId)).toBe(false);
    expect(service.db.get('SELECT 1 FROM creators WHERE id = ?', [creatorId])).toBeUndefined();
    expect([owner, manager, elsewhere].map(({ userId }) => exists('users', userId))).toEqual([
      false,
      false,
      true,
    ]);
    // Of two memberships one is left, and the session still works.
    expect((await elsewhere.get('/api/agencies')).body).toHaveLength(1);
  });

  it('removes nothing without the identifier and the password', async () => {
    // The text 'true' is not the boolean, and the second case is not the slug: both fail before
    // the password is looked at, hence 400. A wrong and an empty password get 401.
    const cases: [object, number][] = [
      [{ acknowledgePermanent: 'true' }, 400],
      [{ confirmation: 'Northern Lights' }, 400],
      [{ password: 'wrong' }, 401],
      [{ password: '' }, 401],
    ];
    for (const [change, status] of cases) expect((await remove(change)).status).toBe(status);
    expect(exists('agencies', owner.agencyId)).toBe(true);
  });

  it('deletes although an address refuses its notice', async () => {
    const manager = service.member(owner.agencyId);
    // One of the two notices is turned down, whichever is sent first; both must still be tried.
    outside.next('POST /emails', { status: 422 });
    expect((await remove()).status).toBe(200);
    expect(exists('agencies', owner.agencyId)).toBe(false);
    const told = outside.callsTo('POST /emails').map(({ body }) => body.to);
    expect(told).toEqual(expect.arrayContaining([owner.email, manager.email]));
  });
});

describe('agencies', () => {
  it('founds a further one with its own address, scripts and owner', async () => {
    expect((await owner.post('/api/agencies', { name: ' ' })).status).toBe(400);
    const first = await owner.post('/api/agencies', { name: 'Aurora' });
    // Both names lead to the slug 'aurora', so the second agency gets a number added.
    const second = await owner.post('/api/agencies', { name: 'Aurora!' });
    expect(first).toMatchObject({ status: 201, body: { slug: 'aurora', role: 'owner' } });
    expect(second.body).toMatchObject({ slug: 'aurora-2', onboardingStep: 'platforms' });
    expect(
      service.db.value('SELECT COUNT(*) FROM scripts WHERE agency_id = ?', [second.body.id]),
    ).toBeGreaterThan(0);
    const listed = await owner.get('/api/agencies');
    expect(listed.body.map(({ id }: { id: number }) => id)).toEqual([
      owner.agencyId,
      first.body.id,
      second.body.id,
    ]);
  });
});

describe('audit log', () => {
  const log = (query = '') => owner.get(`/api/audit-log${query}`);

  it('pages from the newest entry on, within the agency', async () => {
    // One entry more than the default page of 50 holds. The last has no user, to show the actor's
    // fallback name, and the foreign entries in between belong to no agency and must never appear.
    for (let number = 1; number <= 51; number += 1) {
      service.db.run(`INSERT INTO audit_logs (agency_id, user_id, action) VALUES (?, ?, 'test.' || ?)`, [
        owner.agencyId,
        number === 51 ? null : owner.userId,
        number,
      ]);
      service.db.run(`INSERT INTO audit_logs (action) VALUES ('test.foreign')`);
    }
    const { body: first } = await log();
    expect(first.events).toHaveLength(50);
    expect(first.events[0]).toMatchObject({ action: 'test.51', actor: 'Dovra system', metadata: {} });
    // The cursor is the id of the last entry shown, as text. Entries 51 to 2 fill the first page,
    // which leaves only 'test.1' for the next.
    expect(first).toMatchObject({ hasMore: true, nextCursor: String(first.events[49].id) });
    expect((await log(`?cursor=${first.nextCursor}`)).body).toMatchObject({
      events: [{ action: 'test.1', actor: 'owner' }],
      hasMore: false,
      nextCursor: null,
    });
    // A limit below 10 is raised to 10, while zero and a text that is no number fall back to 50.
    // With 500 all 51 entries come, so a page may be larger than the default.
    for (const [limit, shown] of [
      ['5', 10],
      ['0', 50],
      ['-3', 10],
      ['500', 51],
      ['many', 50],
    ]) {
      expect((await log(`?limit=${limit}`)).body.events).toHaveLength(Number(shown));
    }
  });

  it('shows no secrets and no endless details', () => {
    // One example for each rule: keys that name a secret vanish at any level shown here, whatever
    // their case; the fourth nested level becomes a note; 31 list items are cut to 20 and 600
    // characters to 500.
    const stored = {
      email: 'a@b.c',
      resetToken: 'x',
      Authorization: 'x',
      access_key: 'x',
      deep: { 1: { 2: { 3: { 4: 'too deep' } } } },
      list: [{ password: 'x', id: 1 }, ...Array.from({ length: 30 }, () => 0)],
      text: 'y'.repeat(600),
    };
    expect(publicAuditMetadata(JSON.stringify(stored))).toEqual({
      email: 'a@b.c',
      deep: { 1: { 2: { 3: { 4: '[nested data omitted]' } } } },
      list: [{ id: 1 }, ...Array.from({ length: 19 }, () => 0)],
      text: 'y'.repeat(500),
    });
    // Metadata that can't be parsed counts as empty instead of failing the page.
    expect(publicAuditMetadata('no json')).toEqual({});
  });
});
