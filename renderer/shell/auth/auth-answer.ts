import type { FieldErrors } from './auth-rules.ts';

/** The fields that the sign-in screens read of an account route's answer. */
export interface AuthAnswer {
  status?: number;
  error?: string;
  code?: string;
  message?: string;
  field?: string;
  fields?: FieldErrors;
  devResetToken?: string;
  /** After too many attempts: the seconds until the next one is taken. */
  retryAfter?: number;
  nonJson?: boolean;
  preview?: string;
}

/** Reads an answer whatever its form, so that even a proxy's error page becomes a sentence. */
export async function parseAuthResponse(response: Response): Promise<AuthAnswer> {
  const text = await response.text();
  if (!text) return { status: response.status };
  const isJson = /application\/json/i.test(response.headers.get('Content-Type') ?? '');
  if (isJson || /^\s*[{[]/.test(text)) {
    try {
      return (JSON.parse(text) as AuthAnswer | null) ?? {};
    } catch {
      // Shown below as what it is.
    }
  }
  const preview = text.slice(0, 120).replace(/\s+/g, ' ');
  const error = response.ok
    ? `Server returned an unexpected response: ${preview}`
    : `Server returned a non-JSON error (${response.status}). Restart the Dovra server and try again.`;
  return { nonJson: true, preview, error };
}
