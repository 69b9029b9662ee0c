// @vitest-environment happy-dom
import { describe, expect, it, test } from 'vitest';
import { fakeClock } from '../../testing/fake-clock.ts';
import { extractProfileCounts } from '../../shared/fansly/profile-text.ts';
import { layOutPage } from '../testing/laid-out-page.ts';
import { fanslyAuthSnapshot, profileIdentitySnapshot } from './account.ts';
import { activeChatContext } from './chat.ts';
import { onlineFansSnapshot } from './online-fans.ts';
import { viewPage } from './page-view.ts';
import { unreadSnapshot } from './unread.ts';
import { extractVisibleRevenue } from './visible-revenue.ts';

/**
 * The `at` attributes in the markup give left, top, width and height, because the readers judge
 * elements by their place. The title is set before the view is made.
 */
const view = (html: string, { path = '/home', title = '' } = {}) => {
  const document = layOutPage(html, path);
  document.title = title;
  return viewPage(document);
};

describe('unread conversations', () => {
  // A radius of 9px is enough for `isColorfulBadge`, which asks for 8, so these badges need no
  // colours.
  const badge = (count: string, at: string) =>
    `<b style="border-top-left-radius: 9px" at="${at}">${count}</b>`;
  // The badge lies inside the link to the notifications, and its closest control decides that it
  // does not belong to the inbox.
  const bell = `<a href="/notifications" at="600 10 40 40">${badge('12', '630 10 18 18')}</a>`;

  // Each row holds its name, the markup, the title, the expected count and the expected source.
  // The link at the top ends at 50: a badge that starts at 80 is 30 away and counts, one at 120 is
  // 70 away and does not, since the limit is 44. The link at 700 is too low to be taken for a
  // control, so its badge counts only because its parent's `href` speaks of messages. Of the two
  // marked rows, the one at 900 is off the screen.
  test.each<[string, string, string, number, string]>([
    [
      'the marked count wins',
      `<p>Mark as read (7)</p><a href="/messages" at="10 10 40 40">${badge('3', '40 10 18 18')}</a>`,
      '',
      7,
      'mark-as-read',
    ],
    ['a count of 0 is one', '<p>Mark as read (0)</p>', '', 0, 'mark-as-read'],
    ['a count above 999', '<p>Mark as read (1,633)</p>', '', 1633, 'mark-as-read'],
    [
      'a badge in the link, wherever it is',
      `<a href="/messages" at="10 700 40 40">${badge('3', '40 700 18 18')}</a>`,
      '',
      3,
      'message-navigation-badge',
    ],
    [
      'a badge beside the link',
      `<a href="/messages" at="10 10 40 40"></a>${badge('99+', '80 10 24 18')}`,
      '',
      99,
      'message-navigation-badge',
    ],
    [
      'a badge too far from it',
      `<a href="/messages" at="10 10 40 40"></a>${badge('3', '120 10 18 18')}`,
      '',
      0,
      '',
    ],
    ['the bell counts no messages', `<nav><a href="/messages" at="10 10 40 40"></a>${bell}</nav>`, '', 0, ''],
    ['a label', '<a href="/messages" aria-label="4 unread" at="10 10 40 40">Inbox</a>', '', 4, 'inbox-badge'],
    [
      'a whole area is no label',
      '<main aria-label="Messages" at="0 0 1280 800"><p at="0 300 900 20">There are 12 of them and a good deal of other text that no label would ever have.</p></main>',
      '',
      0,
      '',
    ],
    ['the title', '', '(4) Messages', 4, 'title'],
    ["another page's title", '', '(4) Home', 0, ''],
    [
      'marked rows',
      '<i class="row unread" at="0 300 200 40"></i><i class="row unread" at="0 900 200 40"></i>',
      '',
      1,
      'unread-rows',
    ],
    ['nothing to mark', '<button>Mark as read</button>', '', 0, 'mark-read-empty'],
  ])('%s', (_case, html, title, count, source) => {
    // A source is named exactly when something was observed, so the table needs no column for it.
    expect(unreadSnapshot(view(html, { title }))).toEqual({ count, source, observed: source !== '' });
  });
});

describe('the open chat', () => {
  const composer = (placeholder: string) =>
    `<textarea placeholder="${placeholder}" at="500 740 500 40"></textarea>`;
  // It stands within the band that `chatHeader` searches, and its handle, its status and its place
  // give it the full score of 8.
  const header = '<div at="640 120 300 40">Anna Lee Active Now @anna_lee</div>';
  const path = '/messages/123456789012345678';

  // In the last case "me" would pass for a name if the pattern for placeholders were used on the
  // page's text. Without an @ it is passed over, and the header decides.
  test.each([
    ['the placeholder names the fan', composer('Message @sam.b') + header, '@sam.b', '@sam.b'],
    [
      'the header does, when the placeholder is silent',
      composer('Type here') + header,
      '@anna_lee',
      'Anna Lee',
    ],
    [
      'what a fan writes names nobody',
      `${composer('Type here')}<p at="500 500 200 20">message me later</p>${header}`,
      '@anna_lee',
      'Anna Lee',
    ],
  ])('%s', (_case, html, activeChatHandle, activeChatName) => {
    expect(activeChatContext(view(html, { path }))).toMatchObject({
      hasComposer: true,
      activeChatHandle,
      activeChatName,
    });
  });

  // The badges stand inside the link whose text is read. If their text were not left out, "WHALE"
  // and the amount would become part of the name.
  it('is named without the badges beside the name', () => {
    const badge =
      '<span class="dovra-fan-spend-tag">WHALE</span><span class="dovra-fan-spend-amount">$240.00</span>';
    const badged = `<a at="640 120 300 40"><b>Anna Lee</b>${badge}<i>@anna_lee</i></a>`;
    expect(activeChatContext(view(composer('Type here') + badged, { path }))).toMatchObject({
      activeChatHandle: '@anna_lee',
      activeChatName: 'Anna Lee',
    });
  });

  // The same header gives nothing on `/home`. On a chat's path without a field or a header, the
  // answer is only that there is no message field.
  it('is told only among the messages, and only with a message field', () => {
    expect(activeChatContext(view(header))).toEqual({});
    expect(activeChatContext(view('', { path }))).toEqual({ hasComposer: false });
  });
});

// The count of 23 comes from the heading, not from the three rows. The two rows for Sam make one
// name, and Ada's loses the number before it.
test('fans online are counted and named; without a list nothing is known', () => {
  const rows =
    '<li at="0 200 200 30">Sam online</li><li at="0 240 200 30">Sam online</li><li at="0 280 200 30">3 Ada Online</li>';
  expect(onlineFansSnapshot(view(`<p>Online fans (23)</p>${rows}`))).toEqual({
    onlineCount: 23,
    onlineFans: [{ name: 'Sam' }, { name: 'Ada' }],
    onlineObserved: true,
  });
  expect(onlineFansSnapshot(view('<p>Hello</p>')).onlineObserved).toBe(false);
});

// Shortened numbers are written out, a plus sign is ignored, and a label without a number gives 0.
test.each([
  ['1.2K Followers', 1_200],
  ['12,345 Followers', 12_345],
  ['3M+ Followers', 3_000_000],
  ['Followers', 0],
])('"%s" are %d', (text, count) => expect(extractProfileCounts(text).followersCount).toBe(count));

describe('the sign-in', () => {
  const form = 'Username or email Password';
  // On `/home` the signs of an account outweigh the words of the form, but `/login` asks for a
  // sign-in even with them. A page with neither is undecided: both answers are false.
  test.each([
    ['/home', '#12 $5.00', false, true],
    ['/login', '#12 $5.00', true, false],
    ['/home', form, true, false],
    ['/home', `${form} #12 $5.00`, false, true],
    ['/home', 'Welcome to Fansly', false, false],
  ])('%s with "%s"', (path, text, requiresLogin, verifiedLoggedIn) => {
    const page = view(`<p>${text}</p>`, { path });
    expect(fanslyAuthSnapshot(page, profileIdentitySnapshot(page))).toEqual({
      requiresLogin,
      verifiedLoggedIn,
    });
  });
});

describe('the earnings page', () => {
  // The `pre` keeps the line breaks between labels and amounts. Noon UTC on the 10th is in March
  // in every time zone, so the expected month does not depend on the machine.
  const read = (lines: string[], path = '/creator/earnings/statistics') =>
    extractVisibleRevenue(
      view(`<pre>${lines.join('\n')}</pre>`, { path }),
      fakeClock('2026-03-10T12:00:00.000Z'),
    );
  // The total of $9.00 stands before the statements and must not be taken for the month's. The
  // case without a total below relies on this too.
  const month = ['Total', '$9.00', 'Statements', 'March 2026'];

  it('shows the current month, in parts where they add up', () => {
    // Tips and subscriptions make 120, which fits within 1,150, so they are kept. Media of 200
    // cannot be part of 150, so the whole total is put under `adjusted` instead.
    expect(read([...month, 'Subscriptions', '$100.00', 'Tips $ 20.00', 'Total', '$1,150.00'])).toMatchObject({
      ok: true,
      day: '2026-03-01',
      totals: { total: 1150, subscription: 100, tips: 20, media: 0, adjusted: 0 },
    });
    expect(read([...month, 'Media', '$200.00', 'Total $150.00'])).toMatchObject({
      totals: { total: 150, media: 0, adjusted: 150 },
    });
  });

  it('shows nothing without a total, and no other page does', () => {
    expect(read([...month, 'Subscriptions $100.00'])).toMatchObject({ reason: 'missing_explicit_total' });
    expect(read(['Total $150.00'], '/home')).toMatchObject({ reason: 'not_earnings_page' });
  });
});
