/** Names and addresses of this machine, which no proxy could find. */
const ownMachine = ['localhost', '127.0.0.1', '::1'];

const isSecure = (target: string | URL | Request) =>
  new URL(target instanceof Request ? target.url : target).protocol === 'https:';

/**
 * `fetch` by way of the proxy that the environment names (`HTTPS_PROXY`, `HTTP_PROXY`, `ALL_PROXY`, `NO_PROXY`), which
 * Node.js would leave out. Without one it is Node's own.
 */
export async function proxiedFetch(
  env: Readonly<Record<string, string | undefined>>,
  warn: (message: string) => void,
): Promise<typeof fetch> {
  const read = (name: string) => env[name.toLowerCase()] || env[name] || '';
  // Most programs take an address without its scheme as well.
  const proxy = (name: string) => (read(name) || read('ALL_PROXY')).replace(/^(?!\w+:\/\/)(?=.)/, 'http://');
  const [httpProxy, httpsProxy] = [proxy('HTTP_PROXY'), proxy('HTTPS_PROXY')];
  if ((!httpProxy && !httpsProxy) || read('NO_PROXY').trim() === '*') return fetch;
  try {
    const { EnvHttpProxyAgent, fetch: send } = await import('undici');
    const noProxy = [read('NO_PROXY'), ...ownMachine].filter(Boolean).join();
    const dispatcher = new EnvHttpProxyAgent({ httpProxy, httpsProxy, noProxy });
    return (target, init) =>
      // The agent would take the proxy for plain addresses, which may know nothing of others.
      !httpsProxy && isSecure(target)
        ? fetch(target, init)
        : send(target, { ...init, dispatcher } as RequestInit);
  } catch (error) {
    warn(`The proxy can't be used: ${(error as Error).message}`);
    return fetch;
  }
}
