/*
 * Checks how the shell's report of a Fansly account is accepted, refused and written to the
 * creator's row. Each test starts its own service, so names and accounts from one can't collide
 * with another's. The tests post through the shell's client and then read the row straight from
 * the database, which also shows that a refused report changed nothing.
 */
import { expect, test } from 'vitest';
import { startTestService } from '../../testing/test-service.ts';

/**
 * Kept as strings, since numbers of this size are beyond what a JavaScript number holds exactly.
 */
const [ada, bea, cleo] = ['100000000000000001', '100000000000000002', '100000000000000003'];

async function setUp() {
  const service = await startTestService();
  const { agencyId } = service.owner();
  const creator = (handle: string) => service.creator(agencyId, handle);
  const row = (id: number) =>
    service.db.get('SELECT handle, platform_creator_id, account_id FROM creators WHERE id = ?', [id]);
  const link = async (id: number, accountId: string | undefined, handle = '', namesake?: object) => {
    const { status, body } = await service.shell.post(`/api/internal/creators/${id}/account`, {
      accountId,
      handle,
      namesake,
    });
    return { status, error: body.error };
  };
  return { service, creator, row, link };
}

test('an account belongs to one active creator of the agency, also one who is known by her name alone', async () => {
  const { service, creator, row, link } = await setUp();
  const [first, second] = [creator('ada'), creator('bea')];
  const taken = {
    status: 409,
    error: 'This Fansly account belongs to ada. Sign in with another account, or pause ada first.',
  };
  expect(await link(second, ada, 'Ada')).toEqual(taken);
  expect(await link(first, ada, 'ada')).toMatchObject({ status: 200 });
  // Now the stored account id decides, so reporting it under another name doesn't help.
  expect(await link(second, ada, 'renamed')).toEqual(taken);
  expect(row(second)).toEqual({ handle: '@bea', platform_creator_id: 'handle:bea', account_id: null });

  // Only active creators hold on to an account, so removing the first one frees it for the second.
  service.db.run("UPDATE creators SET status = 'removed' WHERE id = ?", [first]);
  expect(await link(second, ada, 'ada')).toMatchObject({ status: 200 });
  // The archived creator keeps the name's identity.
  expect(row(second)).toEqual({ handle: '@ada', platform_creator_id: 'handle:bea', account_id: ada });
  // Three refusals: a name is no account id, a removed creator isn't found, and an owner's session
  // doesn't count as the shell.
  expect((await link(second, 'ada')).status).toBe(400);
  expect((await link(first, cleo)).status).toBe(404);
  expect((await service.owner().post(`/api/internal/creators/${second}/account`, {})).status).toBe(401);
});

test('a new name follows the account, and of another account all income is read anew', async () => {
  const { service, creator, row, link } = await setUp();
  const id = creator('bea');
  const told = () => service.db.value('SELECT COUNT(*) FROM revenue_coverage WHERE creator_id = ?', [id]);
  await link(id, bea, 'bea');
  // Inserted after the first link, because linking a different account deletes the coverage.
  service.db.run(
    `INSERT INTO revenue_coverage (creator_id, from_day, until, periods) VALUES (?, '2026-01-01', '2026-02-01', '[]')`,
    [id],
  );
  await link(id, bea, 'BeaNorth');
  expect(row(id)).toEqual({
    handle: '@BeaNorth',
    platform_creator_id: 'handle:beanorth',
    account_id: bea,
  });
  expect(told()).toBe(1);
  // No handle is sent here, so the name stays while the account changes and the coverage goes.
  await link(id, cleo);
  expect(row(id)).toMatchObject({ handle: '@BeaNorth', account_id: cleo });
  expect(told()).toBe(0);
});

test('whoever bears the name of a fan, as earlier builds gave it, gets her own; any other namesake is asked about', async () => {
  const { service, creator, row, link } = await setUp();
  const id = creator('sam');
  const sam = { id: cleo, username: 'Sam' };
  // No fan called sam exists yet, so the namesake is refused; the row inserted below is what lets
  // the same report through.
  expect((await link(id, bea, 'bea', sam)).status).toBe(409);
  expect(row(id)).toMatchObject({ handle: '@sam', account_id: null });
  service.db.run("INSERT INTO fans (creator_id, platform_fan_id, handle) VALUES (?, 'handle:sam', '@sam')", [
    id,
  ]);
  expect((await link(id, bea, 'bea', sam)).status).toBe(200);
  expect(row(id)).toEqual({ handle: '@bea', platform_creator_id: 'handle:bea', account_id: bea });
});
