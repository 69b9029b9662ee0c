/** A certificate that the site makes for itself at each start. */
import { createHash, X509Certificate } from 'node:crypto';
import { generate } from 'selfsigned';

export interface Certificate {
  key: string;
  cert: string;
  /** By which a browser can be told to trust this certificate and no other. */
  fingerprint: string;
}

export async function makeCertificate(host: string): Promise<Certificate> {
  const names = [host, `*.${host}`].map((value) => ({ type: 2 as const, value }));
  const made = await generate([{ name: 'commonName', value: host }], {
    keyType: 'ec',
    extensions: [{ name: 'subjectAltName', altNames: names }],
  });
  const publicKey = new X509Certificate(made.cert).publicKey.export({ type: 'spki', format: 'der' });
  return {
    key: made.private,
    cert: made.cert,
    fingerprint: createHash('sha256').update(publicKey).digest('base64'),
  };
}
