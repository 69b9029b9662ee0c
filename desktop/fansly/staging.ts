/** Stages a message, that is sends it into a creator's open chat, or looks at what that would find. */
import { z } from 'zod';
import type { PageOperationResult } from '../../shared/desktop-bridge.ts';
import type { WindowChannels } from '../window/channels.ts';
import { text } from '../window/fields.ts';
import type { FindFanslyPage } from './find-page.ts';
import type { DoPageWork } from './page-work.ts';

interface StagingOptions {
  findFanslyPage: FindFanslyPage;
  doPageWork: DoPageWork;
}

const fields = z.record(z.string(), z.unknown()).catch({});

export function answerStaging(
  channels: WindowChannels,
  { findFanslyPage, doPageWork }: StagingOptions,
): void {
  channels.answer(
    'fansly:stage-composer',
    z.object({ partition: text, creatorId: text, composerPayload: fields }),
    ({ composerPayload, ...whose }) => stage('stage-composer', whose, composerPayload, 'stage_failed'),
  );
  channels.answer(
    'fansly:probe-stage',
    z.object({ partition: text, creatorId: text, probePayload: fields }),
    ({ probePayload, ...whose }) => stage('stage-probe', whose, probePayload, 'probe_failed'),
  );

  async function stage(
    job: 'stage-composer' | 'stage-probe',
    { partition, creatorId }: { partition: string; creatorId: string },
    payload: Record<string, unknown>,
    failure: string,
  ): Promise<PageOperationResult> {
    const page = findFanslyPage(partition, creatorId);
    if (!page) return { ok: false, reason: 'no_webview' };
    try {
      await page.focus();
      return await doPageWork(page, job, payload);
    } catch (error) {
      return { ok: false, reason: (error as Error).message || failure };
    }
  }
}
