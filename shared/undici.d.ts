/** The part of the package that the app uses, in the types of Node's own `fetch`. */
declare module 'undici' {
  export const fetch: typeof globalThis.fetch;
  export class EnvHttpProxyAgent {
    constructor(options: { httpProxy?: string; httpsProxy?: string; noProxy?: string });
  }
}
