/*
 * Runs the window inside the desktop app against a test service, driving the page with scripts and
 * reading its visible text. It shows that a language chosen before sign-in survives a reload and
 * still holds once an owner is signed in.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { createRealApp } from '../desktop/testing/real-app.ts';
import { temporaryFolder } from '../testing/temporary-folder.ts';
import { internalToken, startTestService } from '../server/testing/test-service.ts';
import { fanslySite } from '../shared/fansly/site.ts';
import { patient } from '../testing/patient.ts';

test('the window runs in the desktop shell and keeps its memory from page to page', async () => {
  const service = await startTestService();
  onTestFinished(() => service.stop());
  const sites = { appUrl: service.baseUrl, site: fanslySite };
  const { app, platform } = createRealApp({ userData: temporaryFolder(), sites, internalToken });
  await app.start([]);
  const page = platform.pages().find(({ kind }) => kind === 'window')!;
  const shows = (text: string) =>
    vi.waitFor(async () => expect(await page.run('document.body.innerText')).toContain(text), patient);
  // Compares the whole text of a button. Without a match, click() is called on undefined and
  // throws, so wait with shows before pressing.
  const press = (name: string) =>
    page.run(
      `[...document.querySelectorAll('button')].find((b) => b.textContent === ${JSON.stringify(name)}).click()`,
    );

  await shows('Create your Dovra workspace');
  await press('SV');
  await shows('Skapa ditt Dovra-workspace');
  await page.run('location.reload()');
  await shows('Skapa ditt Dovra-workspace');

  const { token } = service.owner();
  // The owner's session is put in as a cookie from inside the page, and the reload makes the
  // window start with it.
  await page.run(`document.cookie = 'crm_session=${token}; path=/'; location.reload()`);
  await shows('DAGENS KOMMANDOCENTER');
  await press('Inställningar');
  await shows('Allmänna inställningar');
  await press('Om oss');
  await shows('v1.2.3');
});
