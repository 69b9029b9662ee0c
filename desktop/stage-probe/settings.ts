import { join } from 'node:path';

/** What the environment asks the probe to do. */
export interface ProbeSettings {
  outputPath: string;
  timeoutMs: number;
  /** Probes the chat that the page shows, and leads it nowhere. */
  currentChat: boolean;
  groupId: string;
  scriptTitle: string;
  /** Really sends that script. */
  liveSend: boolean;
  /** Really sends one medium of the vault, for this price when it is above 0. */
  attach: { priced: boolean; priceCents: number } | null;
  exit: boolean;
}

/** Null unless the probe is switched on. */
export function readProbeSettings(env: NodeJS.ProcessEnv, userDataPath: string): ProbeSettings | null {
  const on = (name: string) => env[name] === '1';
  const text = (name: string) => env[name]?.trim() ?? '';
  if (!on('DOVRA_PROBE_STAGE')) return null;
  const priced = on('DOVRA_PROBE_PPV');
  const priceCents = Math.max(0, Number(text('DOVRA_PROBE_PRICE_CENTS')) || (priced ? 1000 : 0));
  const currentChat = on('DOVRA_PROBE_CURRENT_CHAT');
  return {
    outputPath: text('DOVRA_PROBE_OUTPUT_PATH') || join(userDataPath, 'stage-probe-result.json'),
    timeoutMs: Number(env.DOVRA_PROBE_TIMEOUT_MS) || 120_000,
    currentChat,
    groupId: currentChat ? '' : text('DOVRA_PROBE_GROUP_ID'),
    scriptTitle: text('DOVRA_PROBE_SCRIPT_TITLE'),
    liveSend: on('DOVRA_PROBE_LIVE_SEND'),
    attach: on('DOVRA_PROBE_ATTACH') ? { priced, priceCents } : null,
    exit: on('DOVRA_PROBE_EXIT'),
  };
}
