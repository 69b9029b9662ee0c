interface Envelope {
  success?: unknown;
  response?: unknown;
  error?: { details?: unknown; code?: unknown } | null;
}

/** What Fansly answered, out of the envelope around it. Fails with Fansly's own words when it refused. */
export async function readEnvelope(response: Response): Promise<unknown> {
  const text = await response.text();
  let envelope: Envelope | null = null;
  try {
    envelope = JSON.parse(text) as Envelope | null;
  } catch {
    // Some faults are told in HTML.
  }
  const payload = envelope?.response;
  if (response.ok && envelope?.success === true && payload !== null && payload !== undefined) return payload;
  const { details, code } = envelope?.error ?? {};
  const reason = details || code;
  throw new Error(
    typeof reason === 'string' || typeof reason === 'number'
      ? String(reason)
      : `Fansly request failed (${response.status})`,
  );
}
