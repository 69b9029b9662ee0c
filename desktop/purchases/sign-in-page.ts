import type { Page } from '../platform/platform.ts';

/** Runs in the page. */
const lookForSignIn = `(() => {
  const has = (selector) => document.querySelector(selector) !== null;
  const isSignInAddress = /\\/(login|signin|auth)(\\/|$)/i.test(location.pathname);
  const named = has('input[type="email" i], input[name*="email" i]');
  return isSignInAddress || (has('input[type="password" i]') &&
    (named || has('form[action*="login" i], form[action*="signin" i]')));
})()`;

/** Whether the page asks its visitor to sign in, by its address or by its form. */
export const showsSignIn = (page: Pick<Page, 'run'>): Promise<boolean> => page.run<boolean>(lookForSignIn);
