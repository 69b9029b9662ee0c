import type { Clock } from '../base/clock.ts';
import { errorMessage } from '../base/errors.ts';
import type { Settings } from '../base/settings.ts';
import { isRecord, safeJson, toText } from '../base/values.ts';
import type { Writer } from '../store/database.ts';

const providerTimeoutMs = 30_000;

export type SendResult =
  { ok: true; provider: 'resend'; id: string | null } | { ok: false; skipped: true; reason: string };

/** What became of an e-mail, as its outbox row tells it. */
export interface EmailOutcome {
  status: 'sent' | 'outbox_only' | 'failed';
  outboxId: number;
  /** Why it wasn't sent. */
  error?: string;
}

export interface OutgoingEmail {
  agencyId: number | null;
  type: 'employee_invite' | 'employee_invite_resend' | 'password_reset';
  recipient: string;
  subject: string;
  body: string;
}

export type Email = ReturnType<typeof createEmail>;

/** Sends e-mail through the provider that the settings name. Without one nothing is sent, and callers are told. */
export function createEmail(deps: {
  db: Writer;
  clock: Clock;
  http: typeof fetch;
  settings: Pick<Settings, 'emailProvider' | 'emailApiUrl' | 'resendApiKey' | 'emailFrom'>;
}) {
  const { db, clock, http, settings } = deps;

  const isConfigured = settings.emailProvider === 'resend' && settings.resendApiKey !== '';

  /** Sends one plain-text e-mail; throws when the provider refuses it or can't be reached. */
  async function sendEmailNow(to: string, subject: string, text: string): Promise<SendResult> {
    if (!isConfigured) {
      return { ok: false, skipped: true, reason: 'email_provider_not_configured' };
    }
    const answer = await http(`${settings.emailApiUrl}/emails`, {
      method: 'POST',
      headers: { authorization: `Bearer ${settings.resendApiKey}`, 'content-type': 'application/json' },
      body: JSON.stringify({ from: settings.emailFrom, to, subject, text }),
      signal: AbortSignal.timeout(providerTimeoutMs),
    });
    const json = safeJson(await answer.text());
    const body = isRecord(json) ? json : {};
    if (!answer.ok) {
      throw new Error(toText(body.message) || toText(body.error) || `Resend failed with ${answer.status}`);
    }
    return { ok: true, provider: 'resend', id: toText(body.id) || null };
  }

  /**
   * Sends an e-mail and keeps a record of the attempt, never of the text: its links sign people in. A failure is part
   * of the result; nothing sends a row again.
   */
  async function queueAndSendEmail(email: OutgoingEmail): Promise<EmailOutcome> {
    const { agencyId, type, recipient, subject, body } = email;
    const outboxId = db.run(
      'INSERT INTO email_outbox (agency_id, type, recipient, subject, body) VALUES (?, ?, ?, ?, ?)',
      [agencyId, type, recipient, subject, `[redacted:${type}]`],
    ).id;

    const settle = (status: EmailOutcome['status'], error?: string): EmailOutcome => {
      db.run('UPDATE email_outbox SET status = ?, sent_at = ?, delivery_error = ? WHERE id = ?', [
        status,
        status === 'sent' ? clock.now() : null,
        error ?? null,
        outboxId,
      ]);
      return { status, outboxId, error };
    };
    try {
      const result = await sendEmailNow(recipient, subject, body);
      return result.ok ? settle('sent') : settle('outbox_only', result.reason);
    } catch (error) {
      return settle('failed', errorMessage(error));
    }
  }

  return { isConfigured, sendEmailNow, queueAndSendEmail };
}
