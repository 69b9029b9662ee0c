/** A feed of releases on this machine, signed with a key of its own. */
import { createHash, generateKeyPairSync, sign } from 'node:crypto';
import { once } from 'node:events';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { dirname, join } from 'node:path';
import { create } from 'tar';
import { onTestFinished } from 'vitest';
import { temporaryFolder } from '../../../testing/temporary-folder.ts';

/**
 * Made once when the module loads, so all feeds of one test file share the same key.
 */
const { privateKey, publicKey } = generateKeyPairSync('ed25519');

/**
 * Writes the one file that unpack insists on. Its text is the version behind three other
 * characters, which lets a test read back which app is installed.
 */
export function writeApp(folder: string, version: string) {
  const entry = join(folder, 'build/desktop/main.js');
  mkdirSync(dirname(entry), { recursive: true });
  writeFileSync(entry, `// ${version}`);
}

export async function startTestFeed() {
  const files = new Map<string, string | Buffer>();
  const requests: string[] = [];
  const server = createServer((request, response) => {
    // Noted before the lookup, so requests that end in a 404 count as well.
    requests.push(request.url ?? '');
    const file = files.get(request.url ?? '');
    response.writeHead(file === undefined ? 404 : 200).end(file);
  });
  // Port 0 lets the system choose, so the address is known only once the server listens.
  await once(server.listen(0, '127.0.0.1'), 'listening');
  onTestFinished(() => void server.close());

  return {
    address: `http://127.0.0.1:${(server.address() as AddressInfo).port}/updates`,
    publicKey: publicKey.export({ type: 'spki', format: 'pem' }).toString(),
    files,
    requests,
    /** Puts a release on a channel, with whatever is wrong with it. */
    async publish(version: string, wrong: { channel?: string; signature?: string } = {}) {
      const folder = temporaryFolder();
      writeApp(join(folder, 'app'), version);
      const archive = join(folder, 'release.tgz');
      // Packed from within the app folder, so that build lies at the top of the archive, where
      // unpack looks for it.
      await create({ gzip: true, file: archive, cwd: join(folder, 'app') }, ['.']);
      const content = readFileSync(archive);
      // This one string is both signed and sent, since the signature covers the exact text. A
      // wrong channel changes only what the text says; the document is still served under win.
      const release = JSON.stringify({
        channel: wrong.channel ?? 'win',
        version,
        file: `dovra-${version}.tgz`,
        size: content.length,
        sha512: createHash('sha512').update(content).digest('hex'),
      });
      const signature = wrong.signature ?? sign(null, Buffer.from(release), privateKey).toString('base64');
      files.set('/updates/win/release.json', JSON.stringify({ release, signature }));
      files.set(`/updates/win/dovra-${version}.tgz`, content);
    },
  };
}
