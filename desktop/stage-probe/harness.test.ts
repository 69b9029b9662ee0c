import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import Database from 'better-sqlite3';
import { expect, test, vi } from 'vitest';
import { temporaryFolder } from '../../testing/temporary-folder.ts';
import { doesJob, type JobFields } from '../testing/page-jobs.ts';
import { createTestApp } from '../testing/test-app.ts';
import { readProbeScriptPayload } from './script.ts';

const partition = 'persist:fansly-crm-a-creator-1';

async function probe(env: Record<string, string>, url: string, work: (fields: JobFields) => unknown) {
  vi.spyOn(console, 'log').mockReturnValue();
  const { open, clock, userData, ended } = createTestApp({
    env: { DOVRA_PROBE_STAGE: '1', DOVRA_PROBE_EXIT: '1', ...env },
  });
  const page = (await open()).embeds(url, partition)!;
  doesJob(page, 'stage-composer', work);
  await clock.pass(130_000);
  const report = JSON.parse(readFileSync(join(userData, 'stage-probe-result.json'), 'utf8')) as object;
  return { report, page, ended };
}

test('the probe opens the chat, sends one priced medium when told to, reports and ends the app', async () => {
  const staged: JobFields[] = [];
  const { report, page, ended } = await probe(
    { DOVRA_PROBE_GROUP_ID: '77', DOVRA_PROBE_ATTACH: '1', DOVRA_PROBE_PPV: '1' },
    'https://fansly.com/home',
    (fields) => {
      if (fields.probeOnly) return { ok: true, hasComposer: true, sampleVaultItems: [{ media_id: '5' }] };
      if (fields.apiProbeOnly) return { ok: true };
      staged.push(fields);
      const step = {
        step: 'attach_paid_media',
        viaApi: true,
        messageId: '9',
        pricedMeta: { priceUnits: 10_000 },
      };
      return { ok: true, mediaAttached: true, priceSet: true, steps: [step] };
    },
  );
  expect(page.url).toBe('https://fansly.com/messages/77');
  expect(staged).toMatchObject([
    { text: 'dovra-probe-ppv-ignore', priceCents: 1000, paidMedia: [{ media_id: '5' }] },
  ]);
  expect(report).toMatchObject({
    ok: true,
    priceVerified: true,
    apiSent: true,
    hasComposer: true,
    partition,
  });
  expect(ended.count).toBe(1);
});

test('without an open chat it waits, leads the page nowhere, and tells what there was', async () => {
  const { report, page } = await probe(
    { DOVRA_PROBE_CURRENT_CHAT: '1' },
    'https://fansly.com/home',
    () => null,
  );
  expect(page.url).toBe('https://fansly.com/home');
  expect(report).toMatchObject({
    ok: false,
    reason: 'probe_timeout',
    pages: [{ type: 'window' }, { type: 'embedded', partition }],
  });
});

test('of scripts with one title the newest counts, and a priced one sells its previews when it has nothing else', () => {
  const path = join(temporaryFolder(), 'crm.sqlite');
  const database = new Database(path);
  database.exec(
    'CREATE TABLE scripts (id INTEGER, title TEXT, body TEXT, price_cents INTEGER, media_json TEXT)',
  );
  const insert = database.prepare('INSERT INTO scripts VALUES (?, ?, ?, ?, ?)');
  insert.run(1, 'Hello', 'old', 0, '[]');
  insert.run(2, 'hello', ' new ', 500, '[{"role":"preview","id":1}]');
  insert.run(3, 'Broken', null, null, '{');
  database.close();
  expect(readProbeScriptPayload(path, 'HELLO')).toMatchObject({
    id: 2,
    text: 'new',
    paidMedia: [{ id: 1 }],
    previewMedia: [],
  });
  expect(readProbeScriptPayload(path, 'broken')).toMatchObject({ ok: true, originalMediaCount: 0 });
  expect(readProbeScriptPayload(path, 'none')).toEqual({
    ok: false,
    reason: 'script_not_found',
    title: 'none',
  });
});
