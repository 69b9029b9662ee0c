import { join } from 'node:path';
import { readPilotHandle } from '../../shared/agent-pilot.ts';
import { isTimeZone, machineTimeZone } from '../../shared/calendar.ts';
import { fanslySite } from '../../shared/fansly/site.ts';
import { productDomain } from '../../shared/product.ts';

export interface Settings {
  appRoot: string;
  port: number;
  isProduction: boolean;
  /** A file, or `:memory:`. */
  databasePath: string;
  /** Where work lies that the cloud doesn't have yet, when the database is in memory; empty keeps none. */
  unsavedWorkFolder: string;
  internalApiToken: string;
  /** The time zone that an owner wants for the workspace, or empty. */
  timeZone: string;
  /** The computer's own, which a workspace that begins here takes. */
  machineTimeZone: string;
  /** The workspace lives in the cloud account service; the local database is its working copy. */
  cloudOnlyDesktop: boolean;
  appBaseUrl: string;
  publicAppUrl: string;
  cloudAuthApiUrl: string;
  sessionValidationTtlMs: number;
  sessionOfflineGraceMs: number;
  stateRefreshIntervalMs: number;
  stateVerifiedGraceMs: number;
  mirrorDebounceMs: number;
  /** The PostgreSQL mirror's address; empty without a mirror. */
  cloudDatabaseUrl: string;
  cloudDatabaseTls: boolean;
  emailProvider: string;
  emailApiUrl: string;
  resendApiKey: string;
  emailFrom: string;
  supportApiUrl: string;
  telemetryApiUrl: string;
  supportAppSecret: string;
  telemetryIngestSecret: string;
  breachedPasswordsUrl: string;
  skipLegacyCreatorImport: boolean;
  /** The user's home folder, where an older database may lie. */
  home: string;
  /** The agency has Fansly's written approval for automatic replies. Without it the agent sends nothing by itself. */
  fanslyAutomationApproved: boolean;
  /** The Fansly handle of the one creator that the agent works for. */
  pilotHandle: string;
  /** Sources for the content-security policy, without their scheme. */
  fanslyDomain: string;
  productDomain: string;
}

/** Reads every setting once. `warn` hears of values that can't be used. */
export function readSettings(
  env: NodeJS.ProcessEnv,
  appRoot: string,
  warn: (message: string) => void,
): Settings {
  const number = (name: string, fallback: number, atLeast = -Infinity) => {
    const text = env[name]?.trim();
    if (!text) return Math.max(fallback, atLeast);
    const value = Number(text);
    if (Number.isFinite(value)) return Math.max(value, atLeast);
    warn(`${name} is no number ("${text}"); using ${fallback}`);
    return Math.max(fallback, atLeast);
  };
  const text = (name: string, fallback: string) => env[name] || fallback;
  const address = (name: string, fallback: string) => text(name, fallback).replace(/\/$/, '');

  const timeZone = env.DOVRA_TIME_ZONE?.trim() ?? '';
  if (timeZone && !isTimeZone(timeZone)) warn(`DOVRA_TIME_ZONE is no time zone ("${timeZone}")`);

  const port = number('PORT', 3000);
  const isProduction = env.NODE_ENV === 'production';
  const appBaseUrl = text('APP_BASE_URL', `http://localhost:${port}`);
  const sessionValidationTtlMs = number('DOVRA_CLOUD_SESSION_VALIDATION_TTL_MS', 30_000, 1000);
  const stateRefreshIntervalMs = number('DOVRA_CLOUD_STATE_REFRESH_INTERVAL_MS', 30_000, 1000);
  return {
    appRoot,
    port,
    isProduction,
    databasePath: text('CRM_DATABASE_PATH', join(appRoot, 'data', 'crm.sqlite')),
    unsavedWorkFolder: text('DOVRA_UNSAVED_WORK_PATH', ''),
    internalApiToken: text('DOVRA_INTERNAL_API_TOKEN', '').trim(),
    timeZone: isTimeZone(timeZone) ? timeZone : '',
    machineTimeZone: isTimeZone(env.TZ) ? env.TZ : machineTimeZone(),
    cloudOnlyDesktop: env.DOVRA_CLOUD_ONLY === '1',
    appBaseUrl,
    // Without a cloud the links in e-mails can lead to this service alone.
    publicAppUrl: address(
      'DOVRA_PUBLIC_APP_URL',
      isProduction && env.DOVRA_AUTH_API_URL ? `https://app.${productDomain}` : appBaseUrl,
    ),
    cloudAuthApiUrl: address('DOVRA_AUTH_API_URL', `https://app.${productDomain}/api/mobile`),
    sessionValidationTtlMs,
    sessionOfflineGraceMs: number('DOVRA_CLOUD_SESSION_OFFLINE_GRACE_MS', 86_400_000, sessionValidationTtlMs),
    stateRefreshIntervalMs,
    stateVerifiedGraceMs: number('DOVRA_CLOUD_STATE_VERIFIED_GRACE_MS', 300_000, stateRefreshIntervalMs),
    mirrorDebounceMs: number('DOVRA_CLOUD_SYNC_DEBOUNCE_MS', 300_000),
    cloudDatabaseUrl: env.SUPABASE_DB_URL || env.DATABASE_URL || '',
    cloudDatabaseTls: env.SUPABASE_DB_SSL !== '0',
    emailProvider: text('EMAIL_PROVIDER', '').trim().toLowerCase(),
    emailApiUrl: address('DOVRA_EMAIL_API_URL', 'https://api.resend.com'),
    resendApiKey: text('RESEND_API_KEY', ''),
    emailFrom: text('EMAIL_FROM', `Dovra <no-reply@${productDomain}>`),
    supportApiUrl: text('DOVRA_SUPPORT_API_URL', `https://app.${productDomain}/api/support/chat`),
    telemetryApiUrl: text('DOVRA_TELEMETRY_API_URL', `https://app.${productDomain}/api/admin/telemetry`),
    supportAppSecret: text('SUPPORT_APP_SECRET', ''),
    telemetryIngestSecret: text('DOVRA_TELEMETRY_INGEST_SECRET', '').trim(),
    breachedPasswordsUrl: address('DOVRA_BREACHED_PASSWORDS_URL', `https://passwords.${productDomain}`),
    skipLegacyCreatorImport: env.DOVRA_SKIP_LEGACY_CREATOR_MIGRATION === '1',
    home: env.HOME || env.USERPROFILE || '',
    fanslyAutomationApproved: env.DOVRA_FANSLY_AUTOMATION_APPROVED === '1',
    pilotHandle: readPilotHandle(env),
    fanslyDomain: new URL(fanslySite.webOrigin).hostname,
    productDomain,
  };
}

/** The settings that must never appear in a log line. */
export const secretsOf = (settings: Settings): string[] => [
  settings.internalApiToken,
  settings.resendApiKey,
  settings.supportAppSecret,
  settings.telemetryIngestSecret,
];
