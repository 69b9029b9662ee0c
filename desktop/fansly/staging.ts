/** Stages a message, that is sends it into a creator's open chat, or looks at what that would find. */
import { z } from 'zod';
import type { Clock } from '../../shared/clock.ts';
import type { PageOperationResult } from '../../shared/desktop-bridge.ts';
import type { FanslySite } from '../../shared/fansly/site.ts';
import { needsOpenChat } from '../../shared/fansly/staging.ts';
import { desktopSize, type HiddenViews } from '../browser-view-lifecycle.ts';
import type { WindowChannels } from '../window/channels.ts';
import { text } from '../window/fields.ts';
import type { MainWindow } from '../window/main-window.ts';
import type { FindFanslyPage } from './find-page.ts';
import type { DoPageWork } from './page-work.ts';

interface StagingOptions {
  findFanslyPage: FindFanslyPage;
  doPageWork: DoPageWork;
  /** For a creator without a page in the window. */
  views: Pick<HiddenViews, 'withHiddenView'>;
  mainWindow: Pick<MainWindow, 'holdOpen'>;
  site: FanslySite;
  clock: Clock;
}

/** In this time the window books what was sent, or asks what became of it. */
const BOOKING_MS = 5_000;
const LOAD_MS = 20_000;

const fields = z.record(z.string(), z.unknown()).catch({});

const media = z.array(z.unknown()).catch([]);
const messageShape = z.object({
  priceCents: z.number().catch(0),
  paidMedia: media,
  previewMedia: media,
  stagedFor: z.object({ groupId: text }).catch({ groupId: '' }),
});

/** What finds its chat by itself is sent beside the user, who may write elsewhere by now. */
function needsKeyboard(payload: Record<string, unknown>): boolean {
  const { stagedFor, ...message } = messageShape.parse(payload);
  return needsOpenChat(message, stagedFor);
}

export function answerStaging(
  channels: WindowChannels,
  { findFanslyPage, doPageWork, views, mainWindow, site, clock }: StagingOptions,
): void {
  channels.answer(
    'fansly:stage-composer',
    z.object({ partition: text, creatorId: text, composerPayload: fields }),
    async ({ composerPayload, ...whose }) => {
      const release = mainWindow.holdOpen();
      try {
        return await (composerPayload.onlyLook === true
          ? look(whose, composerPayload)
          : stage('stage-composer', whose, composerPayload, 'stage_failed'));
      } finally {
        clock.after(BOOKING_MS, release);
      }
    },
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
      if (needsKeyboard(payload)) await page.focus();
      return await doPageWork(page, job, payload);
    } catch (error) {
      return { ok: false, reason: (error as Error).message || failure };
    }
  }

  /** Any page of the creator knows what became of a message. The user's keyboard stays where it is. */
  async function look(
    { partition, creatorId }: { partition: string; creatorId: string },
    payload: Record<string, unknown>,
  ): Promise<PageOperationResult> {
    const page = findFanslyPage(partition, creatorId);
    if (page) return doPageWork(page, 'stage-composer', payload);
    const view = { partition, ...desktopSize, withoutMedia: true };
    return views
      .withHiddenView(view, async (hidden) => {
        await hidden.load(`${site.webOrigin}/home`, { timeoutMs: LOAD_MS });
        return doPageWork(hidden, 'stage-composer', payload);
      })
      .catch(() => ({ ok: false, reason: 'no_webview' }));
  }
}
