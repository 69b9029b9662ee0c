/** The pages' own API requests, signed as the site signs them. */

interface Envelope<Answer> {
  success: boolean;
  response: Answer;
  error?: { details?: string };
}

export async function api<Answer = any>(path: string, body?: unknown): Promise<Answer> {
  const answer = await fetch(`https://apiv3.fansly.com/api/v1${path}`, {
    method: body === undefined ? 'GET' : 'POST',
    credentials: 'include',
    headers: {
      authorization: localStorage.getItem('session_token') ?? '',
      'x-bc': localStorage.getItem('device_id') ?? '',
      'fansly-client-ts': String(Date.now()),
      ...(body === undefined ? {} : { 'content-type': 'application/json' }),
    },
    body: body === undefined ? undefined : JSON.stringify(body),
  });
  const { success, response, error } = (await answer.json()) as Envelope<Answer>;
  if (!success) throw new Error(error?.details ?? `Failed with ${answer.status}`);
  return response;
}
