interface Envelope {
  success?: unknown;
  response?: unknown;
  error?: { details?: unknown; code?: unknown } | null;
}

/** Fansly has refused a request, in its own words. */
export class FanslyRefusal extends Error {
  override name = 'FanslyRefusal';
  constructor(
    message: string,
    private readonly status: number,
  ) {
    super(message);
  }
  /** Whether asking again is of no use: what was asked for is gone, or closed to this account. */
  get isLasting(): boolean {
    return [403, 404, 410].includes(this.status);
  }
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
  throw new FanslyRefusal(
    typeof reason === 'string' || typeof reason === 'number'
      ? String(reason)
      : `Fansly request failed (${response.status})`,
    response.status,
  );
}
