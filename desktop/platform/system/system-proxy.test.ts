/*
 * Feeds sample output of each system's settings tool to its reader and compares the result with
 * the proxy variables expected from it. The readers take plain text, so the cases for all systems
 * run on any machine. The last test covers `systemProxy` itself, with an environment passed in.
 */
import { expect, test } from 'vitest';
import { readGnomeProxy, readMacProxy, readWindowsProxy, systemProxy } from './system-proxy.ts';

// The readers run while this table is built, so one that throws stops the whole file from loading,
// not just its case. Disabled entries must not leak through: `HTTPEnable : 0` drops `old.example`,
// and mode `none` drops a host that is still stored.
test.each([
  [
    'macOS',
    readMacProxy(`<dictionary> {
  ExceptionsList : <array> {
    0 : *.local
    1 : intra.example
  }
  HTTPEnable : 0
  HTTPProxy : old.example
  HTTPSEnable : 1
  HTTPSPort : 8080
  HTTPSProxy : proxy.example
}`),
    { HTTPS_PROXY: 'http://proxy.example:8080', NO_PROXY: '*.local,intra.example' },
  ],
  [
    'Windows, one for all',
    readWindowsProxy(`
    ProxyEnable    REG_DWORD    0x1
    ProxyServer    REG_SZ    proxy.example:8080
    ProxyOverride    REG_SZ    *.local;<local>\r\n`),
    {
      HTTP_PROXY: 'http://proxy.example:8080',
      HTTPS_PROXY: 'http://proxy.example:8080',
      NO_PROXY: '*.local,localhost',
    },
  ],
  [
    'Windows, by kind',
    readWindowsProxy(`
    ProxyEnable    REG_DWORD    0x1
    ProxyServer    REG_SZ    ftp=f.example:1;https=proxy.example:8080`),
    { HTTPS_PROXY: 'http://proxy.example:8080' },
  ],
  [
    'Windows, switched off',
    readWindowsProxy('    ProxyEnable    REG_DWORD    0x0\n    ProxyServer    REG_SZ    p:1'),
    {},
  ],
  [
    'GNOME',
    readGnomeProxy(`org.gnome.system.proxy ignore-hosts ['localhost', 'intra.example']
org.gnome.system.proxy mode 'manual'
org.gnome.system.proxy.http host ''
org.gnome.system.proxy.http port 8080
org.gnome.system.proxy.https host 'proxy.example'
org.gnome.system.proxy.https port 8080`),
    { HTTPS_PROXY: 'http://proxy.example:8080', NO_PROXY: 'localhost,intra.example' },
  ],
  [
    'GNOME, without',
    readGnomeProxy("org.gnome.system.proxy mode 'none'\norg.gnome.system.proxy.https host 'p'"),
    {},
  ],
])('%s names its proxy', (_system, found, expected) => expect(found).toEqual(expected));

// The lower-case spelling must count too, and the result holds only additions, hence an empty
// object.
test('what the environment names is left to it', async () => {
  expect(await systemProxy({ https_proxy: 'http://own.example:1' })).toEqual({});
});
