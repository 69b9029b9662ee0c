/*
 * Runs `scopedCreatorId` over creators of two agencies kept in one test service's database. An
 * owner, a manager with three assignments and a member with none ask in turn for everything, for a
 * given creator and for nonsense. Each case lists the user, the role, the requested value and the
 * scope that must come back, null meaning refusal.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type TestService, startTestService } from '../testing/test-service.ts';
import type { AuthContext } from './context.ts';
import { createAccessScope } from './scope.ts';

let service: TestService;
beforeAll(async () => {
  service = await startTestService();
});
afterAll(() => service.stop());

test('owners reach every creator of their agency, managers the active ones assigned to them, and nobody another agency’s', () => {
  const { db, creator } = service;
  const { agencyId, userId } = service.owner();
  const foreign = creator(service.owner().agencyId);
  const [first, second, paused, unassigned] = [1, 2, 3, 4].map(() => creator(agencyId));
  db.run("UPDATE creators SET status = 'inactive' WHERE id = ?", [paused!]);
  // The second creator is handed over before the first, so that the default `first` in the cases
  // below rests on the query's `ORDER BY c.id`.
  const manager = service.member(agencyId, 'manager', [second!, first!, paused!]);
  const idle = service.member(agencyId);

  const { scopedCreatorId } = createAccessScope(db);
  const ask = (user: number, role: string, requested?: unknown) =>
    scopedCreatorId(
      { auth: { user: { id: user }, agency: { id: agencyId }, membership: { role } } as AuthContext },
      requested,
    );

  const cases: [number, string, unknown, string | null][] = [
    [userId, 'owner', undefined, 'all'],
    [userId, 'owner', 'all', 'all'],
    [userId, 'owner', `${paused}`, `${paused}`],
    [userId, 'owner', foreign, null],
    [userId, 'owner', 'somebody', null],
    [manager.userId, 'manager', undefined, `${first}`],
    [manager.userId, 'manager', 'all', `${first}`],
    [manager.userId, 'manager', 'somebody', `${first}`],
    [manager.userId, 'manager', `${second}`, `${second}`],
    [manager.userId, 'manager', paused, null],
    [manager.userId, 'manager', unassigned, null],
    [manager.userId, 'manager', foreign, null],
    [idle.userId, 'manager', 'all', null],
  ];
  for (const [user, role, requested, expected] of cases) {
    // Role and request stand on both sides so that a failure shows which case broke.
    expect([role, requested, ask(user, role, requested)]).toEqual([role, requested, expected]);
  }
  expect(scopedCreatorId({ auth: null })).toBeNull();
});
