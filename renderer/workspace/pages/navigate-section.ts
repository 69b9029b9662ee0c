/*
 * Brings a creator's embedded page to a given section. The target address is remembered first,
 * then a script in the page looks for something to click, and only when it finds nothing or fails
 * is the address loaded outright.
 */
import { fanslySite } from '../../../shared/fansly/site.ts';
import type { FanslyPages } from './pages.ts';
import { runInPage } from './run-in-page.ts';
import type { FanslySection } from './sections.ts';

/** Leads the creator's page to a section: by a link of the page, which loads nothing anew, else by the address. */
export async function navigateFanslySection(
  pages: FanslyPages,
  creatorId: number,
  { path, keywords }: FanslySection,
): Promise<void> {
  const address = fanslySite.webOrigin + path;
  // Comes before the page is looked up, so the address is kept even when no page can be reached.
  pages.rememberWebviewUrl(creatorId, address);
  const page = pages.element(creatorId);
  if (!page) return;
  const { hostname } = new URL(fanslySite.webOrigin);
  const isClicked = await runInPage(page, clickLink, hostname, path, keywords).catch(() => false);
  if (!isClicked) page.load(address);
}

/** Runs inside the page. */
function clickLink(domain: string, path: string, keywords: string[]): boolean {
  // The function runs in the page, so it can use only its arguments, its own locals and the page's
  // globals.
  const candidates = [...document.querySelectorAll<HTMLElement>('a[href], button, [role="button"]')];
  // Only the link's side loses its trailing slash: "/x/" matches the path "/x", but a path given
  // as "/x/" would match no link.
  const bare = (pathname: string) => pathname.replace(/\/$/, '');
  const leadsThere = (element: HTMLElement) => {
    const link = URL.parse(element.getAttribute('href') ?? '', location.origin);
    return element.matches('a[href]') && link?.hostname.includes(domain) && bare(link.pathname) === path;
  };
  const isNamed = (element: HTMLElement) => {
    const names = ['aria-label', 'title', 'href'].map((name) => element.getAttribute(name) ?? '');
    const text = [element.textContent, ...names].join(' ').toLowerCase().replace(/\s+/g, ' ');
    // The text was lowercased above, so a keyword with a capital letter would never match.
    return keywords.some((keyword) => text.includes(keyword));
  };
  // An exact link wins even when an element matched by keyword stands earlier in the page.
  const target = candidates.find(leadsThere) ?? candidates.find(isNamed);
  target?.click();
  return target !== undefined;
}
