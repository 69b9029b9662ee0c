import { existsSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { temporaryFolder } from '../../testing/temporary-folder.ts';
import { type AppCreator, startAppOnFansly } from '../../testing/fansly-site/app.ts';
import { patient } from '../../testing/patient.ts';

test('a manager who loses a creator loses her page and her sign-in, and a restart brings neither back', async () => {
  const userData = temporaryFolder();
  const app = await startAppOnFansly({ creators: 2, userData });
  const { service, owner, embed } = app;
  const [lost, kept] = app.creators as [AppCreator, AppCreator];
  // The owner has never worked on this machine.
  const register = join(userData, 'fansly-session-holders.json');
  service.db.run('DELETE FROM user_sessions');
  rmSync(register, { force: true });
  await app.restart();
  const { token, userId } = service.member(owner.agencyId, 'manager', [lost.id, kept.id]);
  await app.window.run(`void (document.cookie = 'crm_session=${token}; path=/')`);
  const signedIn = async () => {
    const answers = [lost, kept].map(({ partition }) =>
      app.window.run<{ hasAuthSession: boolean }>(`crmDesktop.checkFanslyPartitionSession('${partition}')`),
    );
    return (await Promise.all(answers)).map(({ hasAuthSession }) => hasAuthSession);
  };
  const pages = [await embed(lost), await embed(kept)];
  const check = () => app.window.run('crmDesktop.notifyAuthenticated()');
  await check();
  await vi.waitUntil(() => existsSync(register), patient);
  expect(await signedIn()).toEqual([true, true]);

  service.db.run('DELETE FROM creator_employee_assignments WHERE user_id = ? AND creator_id = ?', [
    userId,
    lost.id,
  ]);
  await vi.waitFor(async () => {
    await check();
    expect(await signedIn()).toEqual([false, true]);
  }, patient);
  expect(pages.map(({ alive }) => alive)).toEqual([false, true]);
  await app.restart();
  expect(await signedIn()).toEqual([false, true]);
}, 240_000);
