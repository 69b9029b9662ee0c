import type { EmbeddedPageElement } from '../../../shared/embedded-page.ts';

/**
 * Runs a function inside an embedded page. It travels as text, so it can use nothing but its own arguments and what
 * every page has.
 */
export const runInPage = <Args extends unknown[], Result>(
  page: Pick<EmbeddedPageElement, 'run'>,
  work: (...args: Args) => Result,
  ...args: Args
): Promise<Awaited<Result>> => page.run(`(${work})(...${JSON.stringify(args)})`) as Promise<Awaited<Result>>;
