/**
 * The feed of releases. Each channel has one document, `release.json`:
 *
 *     { "release": "{\"channel\":\"win\",\"version\":\"1.4.0\",\"file\":\"dovra-1.4.0.tgz\",\"size\":…,\"sha512\":…}",
 *       "signature": "<Ed25519, base64>" }
 *
 * The signature covers the text of `release` as it stands. The file lies beside the document. Nothing of it is believed
 * before the signature has been checked, and nothing of the file before its hash has.
 */
import { createHash, verify } from 'node:crypto';
import { createWriteStream } from 'node:fs';
import { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import type { ReadableStream } from 'node:stream/web';
import { z } from 'zod';

const documentShape = z.object({ release: z.string(), signature: z.string() });
const releaseShape = z.object({
  channel: z.string(),
  version: z.string().regex(/^\d+\.\d+\.\d+$/),
  file: z.string().regex(/^[\w-][\w.-]*$/),
  size: z.int().positive(),
  sha512: z.string().regex(/^[\da-f]{128}$/),
});

export type Release = z.infer<typeof releaseShape>;

interface FeedOptions {
  http: typeof fetch;
  address: string;
  publicKey: string;
}

export type ReleaseFeed = ReturnType<typeof createReleaseFeed>;

export function createReleaseFeed({ http, address, publicKey }: FeedOptions) {
  async function get(channel: string, file: string, signal: AbortSignal) {
    const response = await http(`${address}/${channel}/${file}`, { signal }).catch(() => {
      throw new Error('The update feed did not answer');
    });
    if (!response.ok) throw new Error(`The update feed answered ${response.status}`);
    return response;
  }

  return {
    /** The newest release of a channel. */
    async newest(channel: string, signal: AbortSignal): Promise<Release> {
      const response = await get(channel, 'release.json', signal);
      const document = documentShape.safeParse(await response.json().catch(() => null));
      if (!document.success) throw new Error('The update feed could not be read');
      const { release, signature } = document.data;
      if (!verify(null, Buffer.from(release), publicKey, Buffer.from(signature, 'base64'))) {
        throw new Error('The update is not signed by Dovra');
      }
      const found = releaseShape.parse(JSON.parse(release));
      // A release that was signed for another kind of machine doesn't run here.
      if (found.channel !== channel) throw new Error('The update is meant for another system');
      return found;
    },

    /** Stores the release's file, or fails when it isn't the very file that was signed. */
    async download(
      { channel, file, size, sha512 }: Release,
      target: string,
      onProgress: (percent: number) => void,
      signal: AbortSignal,
    ): Promise<void> {
      const { body } = await get(channel, file, signal);
      if (!body) throw new Error('The update is empty');
      const hash = createHash('sha512');
      let received = 0;
      await pipeline(
        Readable.fromWeb(body as ReadableStream<Uint8Array>),
        async function* (chunks: AsyncIterable<Uint8Array>) {
          for await (const chunk of chunks) {
            received += chunk.length;
            if (received > size) throw new Error('The update is larger than announced');
            hash.update(chunk);
            onProgress((received / size) * 100);
            yield chunk;
          }
        },
        createWriteStream(target),
        { signal },
      );
      if (received !== size || hash.digest('hex') !== sha512)
        throw new Error('The update was damaged on its way');
    },
  };
}

/** Whether one version comes after another. */
export function isNewer(version: string, than: string): boolean {
  const parts = (text: string) => text.split('.').map((part) => Number.parseInt(part, 10) || 0);
  const [older, newer] = [parts(than), parts(version)];
  const index = newer.findIndex((part, at) => part !== (older[at] ?? 0));
  return index >= 0 && newer[index]! > (older[index] ?? 0);
}
