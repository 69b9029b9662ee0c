/** One run of the probe in a page that shows a chat. Answers the report. */
import type { Clock } from '../../shared/clock.ts';
import type { PageExchange } from '../fansly/exchange.ts';
import type { Page } from '../platform/platform.ts';
import { readProbeScriptPayload, type ProbeMedia } from './script.ts';
import type { ProbeSettings } from './settings.ts';

const TIMEOUT_MS = 45_000;

export type Report = Record<string, unknown> & { ok?: unknown };

interface Step {
  step?: string;
  viaApi?: boolean;
  viaDom?: boolean;
  messageId?: string;
  priceSet?: boolean;
  priceVerification?: { ok?: boolean };
  pricedMeta?: { priceUnits?: number };
}

interface ProbeOptions {
  exchange: PageExchange;
  settings: ProbeSettings;
  databasePath: string;
  clock: Clock;
}

export async function probePage(page: Page, options: ProbeOptions): Promise<Report> {
  const { exchange, settings, databasePath, clock } = options;
  const { groupId, scriptTitle, attach } = settings;

  await page.focus();
  const composer = await runProbeViaIpc({ probeOnly: true, stageMode: 'full' });
  const [sample] = (composer.sampleVaultItems ?? []) as ProbeMedia[];
  const apiProbe = await runProbeViaIpc({ apiProbeOnly: true, paidMedia: sample ? [sample] : [] });
  const report: Report = {
    ...composer,
    apiProbe,
    ready: true,
    probedAt: clock.now(),
    url: page.url,
    partition: page.partition?.name ?? '',
    probeGroupId: groupId,
    ok: composer.ok,
  };
  if (scriptTitle) Object.assign(report, await probeScript());
  if (attach && sample) Object.assign(report, await probeAttaching(sample, attach));
  else if (apiProbe.ok) report.ok = true;
  return report;

  async function runProbeViaIpc(fields: Record<string, unknown>): Promise<Report> {
    const answer = await exchange.ask(page, { job: 'stage-composer', fields }, TIMEOUT_MS);
    if ('lost' in answer) return { ok: false, reason: 'probe_ipc_timeout' };
    const { result } = answer;
    return result && typeof result === 'object'
      ? (result as Report)
      : { ok: false, reason: 'empty_probe_result' };
  }

  async function probeScript(): Promise<Report> {
    const script = readProbeScriptPayload(databasePath, scriptTitle);
    if (!script.ok) return { scriptProbe: script, ok: false };
    const { id, title, text, priceCents, paidMedia, previewMedia } = script;
    const resolved = await runProbeViaIpc({ apiProbeOnly: true, paidMedia });
    const scriptProbe: Report = {
      id,
      title,
      priceCents,
      paidCount: paidMedia.length,
      previewCount: previewMedia.length,
      textLength: text.length,
      apiProbe: resolved,
      liveSendRequested: settings.liveSend,
    };
    if (!resolved.ok) return { scriptProbe };
    if (!settings.liveSend) return { scriptProbe, ok: true };
    const stageResult = await runProbeViaIpc({
      text,
      priceCents,
      paidMedia,
      previewMedia,
      stageMode: 'full',
    });
    const sent = Boolean(stepOf(stageResult)?.messageId || stageResult.staged);
    return { scriptProbe: { ...scriptProbe, stageResult, sent }, ok: stageResult.ok };
  }

  async function probeAttaching(
    medium: ProbeMedia,
    { priced, priceCents }: { priced: boolean; priceCents: number },
  ): Promise<Report> {
    const stageResult = await runProbeViaIpc({
      text: priced ? 'dovra-probe-ppv-ignore' : 'dovra-probe-ignore',
      priceCents,
      paidMedia: [medium],
      previewMedia: [],
      stageMode: 'full',
    });
    const step = stepOf(stageResult, ({ viaApi }) => viaApi === true);
    const priceVerified = Boolean(
      step?.priceVerification?.ok ||
      (step?.pricedMeta && step.pricedMeta.priceUnits === priceCents * 10) ||
      (step?.priceSet && step.viaDom),
    );
    const mediaAttached = Boolean(stageResult.mediaAttached);
    return {
      stageResult,
      probePpv: priced,
      probePriceCents: priceCents,
      mediaAttached,
      priceSet: Boolean(stageResult.priceSet),
      priceVerified,
      verified: mediaAttached && (!priced || priceVerified),
      apiSent: Boolean(step?.messageId),
      ok: mediaAttached && Boolean(step) && (!priced || priceVerified),
    };
  }
}

function stepOf({ steps }: Report, fits: (step: Step) => boolean = () => true): Step | undefined {
  const list = Array.isArray(steps) ? (steps as Step[]) : [];
  return list.find((step) => step.step === 'attach_paid_media' && fits(step));
}
