/** The pages' own API requests, signed as the site signs them. */
import { site } from './site.ts';

interface Envelope<Answer> {
  success: boolean;
  response: Answer;
  error?: { details?: string };
}

export async function api<Answer = any>(path: string, body?: unknown): Promise<Answer> {
  const url = `https://apiv3.fansly.com/api/v1${path}`;
  const options: RequestInit = {
    method: body === undefined ? 'GET' : 'POST',
    credentials: 'include',
    headers: {
      authorization: localStorage.getItem('session_token') ?? '',
      'x-bc': localStorage.getItem('device_id') ?? '',
      'fansly-client-ts': String(Date.now()),
      ...(body === undefined ? {} : { 'content-type': 'application/json' }),
    },
    body: body === undefined ? undefined : JSON.stringify(body),
  };
  // `controller` is null while no service worker controls the page, so such requests fall back to
  // the page's own `fetch`.
  const worker = site.state.look.asks === 'worker' && navigator.serviceWorker.controller;
  const answer = await (worker ? askWorker(worker, { url, options }) : (await fetch(url, options)).text());
  const { success, response, error } = JSON.parse(answer) as Envelope<Answer>;
  // The HTTP status is not looked at: the envelope's `success` alone decides, and an answer that
  // is not JSON already throws in `JSON.parse`.
  if (!success) throw new Error(error?.details ?? 'Failed');
  return response;
}

/**
 * Passes a request to the worker with a port of its own for the answer, so answers to requests
 * that overlap cannot be mixed up. The promise never rejects.
 */
function askWorker(worker: ServiceWorker, request: object): Promise<string> {
  const { port1, port2 } = new MessageChannel();
  worker.postMessage(request, [port2]);
  return new Promise((resolve) => (port1.onmessage = ({ data }) => resolve(data as string)));
}
