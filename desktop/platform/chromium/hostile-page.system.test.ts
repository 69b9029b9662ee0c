/** What a script of another site's tries on the user, who has pressed nothing, or just once. */
import { existsSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { temporaryFolder } from '../../../testing/temporary-folder.ts';
import { patient } from '../../../testing/patient.ts';
import type { ChromiumWindow } from './window.ts';
import { clickWindow, openWindow, serve, startPlatform } from '../testing/test-platform.ts';

const html = { 'content-type': 'text/html' };
/**
 * For checks that something does not happen: waitFor would pass at once, before a late pop-up or
 * question could show.
 */
const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));

/** A window filled by the page, whose script the test writes. */
async function openHostile(script: string) {
  const home = temporaryFolder();
  // Downloads go to a folder under the user's home, so the home is a temporary one, and saved()
  // below looks there.
  vi.stubEnv('HOME', home).stubEnv('USERPROFILE', home);
  onTestFinished(() => void vi.unstubAllEnvs());
  // The handler uses url before it seems to exist, but runs on a request, when serve() has long
  // returned.
  const url = await serve({
    '/': (_request, response) =>
      response
        .writeHead(200, html)
        .end(
          `<dovra-page src="${url('page', '/page')}" partition="persist:a" style="position:fixed; inset:0">`,
        ),
    '/page': `<body style="margin:0; height:100vh"><script>${script}</script>`,
  });
  const platform = await startPlatform();
  const opened: string[] = [];
  // The guard allows whatever it is asked, so a pop-up that doesn't appear was held back by
  // something other than the guard. It notes the paths, which shows that the attempts were made.
  const guard = {
    navigate: () => 'allow' as const,
    open: (address: string) => {
      opened.push(new URL(address).pathname);
      return 'allow' as const;
    },
  };
  const window = await openWindow(platform, url('app'), { embedded: { guard } });
  const page = await vi.waitUntil(
    () => window.embeddedPages().find((one) => one.url.endsWith('/page')),
    patient,
  );
  // The page's script is inline, so once the document is complete, the functions that the tests
  // call are defined.
  await vi.waitFor(async () => expect(await page.run('document.readyState')).toBe('complete'), patient);
  const downloads = join(home, 'Downloads');
  return {
    platform,
    window,
    page,
    opened,
    saved: () => (existsSync(downloads) ? readdirSync(downloads).sort() : []),
    // The page covers the window from edge to edge, so this point lies in it and the click reaches
    // the page's own listener.
    press: async () => {
      await window.capture();
      await clickWindow(window, 300, 300);
    },
  };
}

/**
 * The question stands in the host document, not in the page, so it is read through the host's
 * session. Without a dialog the result is undefined.
 */
async function question({ host }: ChromiumWindow): Promise<string | undefined> {
  const expression = 'document.querySelector("dialog.box")?.innerText';
  return (await host.session.send('Runtime.evaluate', { expression })).result.value as string | undefined;
}

/** The question that stands in the window, with its buttons; the button of that name is pressed. */
async function answer({ host }: ChromiumWindow, button: string): Promise<string> {
  // Text and click share one evaluation, so the returned text belongs to the very dialog whose
  // button was pressed. If no button has that name, nothing is pressed and the text still comes
  // back.
  const expression = `(() => {
    const dialog = document.querySelector('dialog.box');
    const text = dialog?.innerText;
    [...(dialog?.querySelectorAll('button') ?? [])].find((one) => one.textContent === ${JSON.stringify(button)})?.click();
    return text;
  })()`;
  // Repeats while there is no dialog, because the text is then undefined.
  return vi.waitUntil(
    async () => (await host.session.send('Runtime.evaluate', { expression })).result.value as string,
    patient,
  );
}

test('it opens no window and fills no clipboard without a press, and one press opens one', async () => {
  const { platform, page, opened, press } = await openHostile(`
    outcome = [];
    attack = async () => {
      outcome.push(await navigator.clipboard.writeText('an IBAN').then(() => 'written', () => 'refused'));
      for (const name of 'abc') open('/' + name);
    };
    addEventListener('click', attack);`);
  const popups = () => platform.pages().filter(({ kind }) => kind === 'popup').length;
  await page.run('attack()');
  // The timer starts the attack outside the evaluated call. The trailing undefined keeps the
  // timer's number from being the result.
  await page.run('setTimeout(attack); undefined');
  // A click while they still wait for their answer would count for them.
  await vi.waitFor(async () => expect(await page.run('outcome')).toEqual(['refused', 'refused']), patient);
  // The shell's own click is not the user's.
  await page.click(10, 10);
  // Three attacks, by call, by timer and by the shell's click, open three addresses each, which
  // makes 9 questions to the guard.
  await vi.waitFor(() => expect(opened).toHaveLength(9), patient);
  await pause(1_000);
  expect(popups()).toBe(0);

  // The listener runs the same attack again. It asks for three windows, and the one press pays for
  // one of them.
  await press();
  await vi.waitFor(() => expect(popups()).toBe(1), patient);
  await vi.waitFor(async () => expect(await page.run('outcome.at(-1)')).toBe('written'), patient);
  // Time for a second pop-up to appear, if one were let through.
  await pause(500);
  expect(popups()).toBe(1);
});

test('it saves no file by itself, and after the first the user is asked, until they want no more', async () => {
  const { window, page, saved, press } = await openHostile(`
    save = (name) => {
      const link = Object.assign(document.createElement('a'), { download: name });
      link.href = URL.createObjectURL(new Blob(['x']));
      link.click();
    };
    addEventListener('click', ({ isTrusted }) => isTrusted && save('photo.jpg'));`);
  await press();
  await vi.waitFor(() => expect(saved()).toEqual(['photo.jpg']), patient);

  // Four saves in a row without a press. The questions about them come one after another, in this
  // order.
  for (const name of ['second.jpg', 'third.jpg', 'program.exe', 'fifth.jpg'])
    await page.run(`save('${name}')`);
  // Waits for the question with this name before answering, since the previous one may still be
  // standing.
  const asks = (name: string, button: string) =>
    vi
      .waitFor(async () => expect(await question(window)).toContain(`Save "${name}"?`), patient)
      .then(() => answer(window, button));
  // The question begins with the host and port of the page that wants to save.
  expect(await asks('second.jpg', 'Save')).toMatch(/^page\.localhost:\d+\n/);
  // Whoever has pressed for several gets all of them.
  await asks('third.jpg', 'Save');
  const three = ['photo.jpg', 'second.jpg', 'third.jpg'];
  await vi.waitFor(() => expect(saved()).toEqual(three), patient);
  await asks('program.exe', 'Allow no more from this page');
  // One more try after the refusal. Neither this file nor fifth.jpg, which was requested before
  // it, may bring a question or be saved.
  await page.run("save('again.jpg')");
  await pause(1_000);
  expect(await question(window)).toBeUndefined();
  expect(saved()).toEqual(three);

  // The refusal ends with the document: after a reload the page may ask again.
  await page.reload();
  // Tried again until the new document has defined save().
  await vi.waitFor(() => page.run("save('last.jpg')"), patient);
  await asks('last.jpg', 'Save');
  await vi.waitFor(() => expect(saved()).toContain('last.jpg'), patient);
});

test('endless questions end when the user allows no more of them', async () => {
  const { window, page } = await openHostile(`
    attack = async () => {
      for (asked = 1; ; asked++) {
        alert('Pay ' + asked);
        await new Promise((resolve) => setTimeout(resolve));
      }
    };`);
  // Called directly, the attack would hold up run(), as its loop has no end. The timer lets run()
  // return first.
  await page.run('setTimeout(attack); undefined');
  expect(await answer(window, 'OK')).not.toContain('Allow no more');
  // The first dialog may still stand when the text is read, hence the retry. From the second
  // question on, the user is offered an end to them.
  await vi.waitFor(async () => expect(await answer(window, 'OK')).toContain('Pay 2'), patient);
  expect(await answer(window, 'Allow no more from this page')).toContain('Pay 3');
  const asked = await page.run<number>('asked');
  // The count must rise by at least two, say from 4 to 6, so at least one whole alert has come and
  // gone with nobody answering. The page's loop runs on, but the user no longer sees it.
  await vi.waitFor(async () => expect(await page.run<number>('asked')).toBeGreaterThan(asked + 1), patient);
  const { result } = await window.host.session.send('Runtime.evaluate', {
    expression: 'document.querySelectorAll("dialog").length',
  });
  expect(result.value).toBe(0);
});
