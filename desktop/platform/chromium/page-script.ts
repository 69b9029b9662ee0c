import type { PageScript } from '../platform.ts';
import browserKeys from './client/browser-keys.ts?script';
import type { LinkNames, Scope } from './client/link-protocol.ts';
import pageLink from './client/page-link.ts?script';

export { browserKeys };

/**
 * One script out of several for the head of a page. Each gets its line to the platform as the variable `pageHost`,
 * which nobody else can reach. Frames within the page get nothing.
 */
export function joinPageScripts(
  names: LinkNames,
  scripts: readonly (PageScript & { scope: Scope })[],
): string {
  const calls = scripts.map(
    ({ source, scope, data }) =>
      `((pageHost) => {\n${source}\n})(link.open(${literal(scope)}, ${literal(data ?? null)}));`,
  );
  return `if (self === top) (() => {
const pageLinkFactory = {};
${pageLink}
const link = pageLinkFactory.connect(${literal(names)});
${calls.join('\n')}
})();`;
}

const literal = (value: unknown) => JSON.stringify(value);
