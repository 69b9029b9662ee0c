/**
 * The proxy that the user has set for the whole system, as the variables that programs without a window read it from. The
 * browser takes it by itself. An automatic configuration (a PAC file) stays the browser's alone.
 */
import { run } from './programs.ts';

export type ProxyEnvironment = Partial<Record<'HTTP_PROXY' | 'HTTPS_PROXY' | 'NO_PROXY', string>>;

const PATIENCE_MS = 2_000;
const given = /^(https?|all)_proxy$/i;

/** Nothing without a proxy, and where the environment names one already. */
export async function systemProxy(
  env: NodeJS.ProcessEnv = process.env,
  system: NodeJS.Platform = process.platform,
): Promise<ProxyEnvironment> {
  if (Object.entries(env).some(([name, value]) => given.test(name) && value)) return {};
  const ask = async (program: string, ...args: string[]) =>
    (await run(program, args, { timeout: PATIENCE_MS, windowsHide: true })).stdout;
  try {
    if (system === 'darwin') return readMacProxy(await ask('scutil', '--proxy'));
    if (system === 'win32') return readWindowsProxy(await ask('reg', 'query', windowsKey));
    return readGnomeProxy(await ask('gsettings', 'list-recursively', 'org.gnome.system.proxy'));
  } catch {
    return {}; // The system has no such setting.
  }
}

const address = (host?: string, port?: string) => (host ? `http://${host}:${port || 80}` : '');

const withoutEmpty = (proxy: ProxyEnvironment): ProxyEnvironment =>
  proxy.HTTP_PROXY || proxy.HTTPS_PROXY
    ? Object.fromEntries(Object.entries(proxy).filter(([, value]) => value))
    : {};

/** Lines such as `  HTTPSProxy : proxy.example`, and the exceptions as a list with numbers. */
export function readMacProxy(text: string): ProxyEnvironment {
  const value = (name: string) => new RegExp(`^\\s*${name} : (.+)$`, 'm').exec(text)?.[1]?.trim();
  const proxy = (kind: string) =>
    value(`${kind}Enable`) === '1' ? address(value(`${kind}Proxy`), value(`${kind}Port`)) : '';
  return withoutEmpty({
    HTTP_PROXY: proxy('HTTP'),
    HTTPS_PROXY: proxy('HTTPS'),
    NO_PROXY: [...text.matchAll(/^\s*\d+ : (.+)$/gm)].map(([, host]) => host?.trim()).join(),
  });
}

const windowsKey = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Internet Settings';

/** `ProxyServer` is one address for everything, or `http=…;https=…`. */
export function readWindowsProxy(text: string): ProxyEnvironment {
  const value = (name: string) =>
    new RegExp(`^\\s*${name}\\s+REG_\\w+\\s+(.+)$`, 'm').exec(text)?.[1]?.trim();
  if (Number(value('ProxyEnable')) !== 1) return {};
  const server = value('ProxyServer') ?? '';
  const ofKind = (kind: string) => new RegExp(`(?:^|;)${kind}=([^;]+)`).exec(server)?.[1];
  const proxy = (kind: string) => {
    const found = server.includes('=') ? ofKind(kind) : server;
    return found && (found.includes('://') ? found : `http://${found}`);
  };
  return withoutEmpty({
    HTTP_PROXY: proxy('http') ?? '',
    HTTPS_PROXY: proxy('https') ?? '',
    NO_PROXY: (value('ProxyOverride') ?? '').replace('<local>', 'localhost').replaceAll(';', ','),
  });
}

/** Lines such as `org.gnome.system.proxy.https host 'proxy.example'`. */
export function readGnomeProxy(text: string): ProxyEnvironment {
  const value = (name: string) =>
    new RegExp(`^org\\.gnome\\.system\\.proxy${name.replace('.', '\\.')} (.+)$`, 'm')
      .exec(text)?.[1]
      ?.replace(/^'(.*)'$/, '$1');
  if (value(' mode') !== 'manual') return {};
  const proxy = (kind: string) => address(value(`.${kind} host`), value(`.${kind} port`));
  return withoutEmpty({
    HTTP_PROXY: proxy('http'),
    HTTPS_PROXY: proxy('https'),
    NO_PROXY: [...(value(' ignore-hosts') ?? '').matchAll(/'([^']+)'/g)].map(([, host]) => host).join(),
  });
}
