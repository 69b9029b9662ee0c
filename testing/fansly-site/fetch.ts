import { request } from 'node:https';
import { Readable } from 'node:stream';

interface Address {
  host: string;
  port: number;
  certificate: string;
}

/** `fetch` that finds one site on this machine. */
export function fetchFrom({ host, port, certificate }: Address): typeof fetch {
  return async (input, init) => {
    const wanted = new Request(input, init);
    const url = new URL(wanted.url);
    // The dot matters: for the host `a.com`, `x.a.com` matches and `xa.com` does not.
    if (url.hostname !== host && !url.hostname.endsWith(`.${host}`)) return fetch(wanted);
    const body = Buffer.from(await wanted.arrayBuffer());
    return new Promise((resolve, reject) => {
      const sent = request(
        {
          host: '127.0.0.1',
          port,
          servername: url.hostname,
          ca: certificate,
          method: wanted.method,
          path: url.pathname + url.search,
          headers: { ...Object.fromEntries(wanted.headers), host: url.host },
          signal: wanted.signal,
        },
        (answer) => {
          const headers = Object.entries(answer.headers).map(([name, value]) => [name, String(value)]);
          // `Response` throws when a 204 is given any body, even an empty stream.
          const empty = answer.statusCode === 204 || wanted.method === 'HEAD';
          const stream = empty ? null : (Readable.toWeb(answer) as ReadableStream);
          resolve(
            new Response(stream, { status: answer.statusCode, headers: headers as [string, string][] }),
          );
        },
      );
      sent.on('error', reject).end(body);
    });
  };
}
