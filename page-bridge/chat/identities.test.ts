// @vitest-environment happy-dom
import { beforeEach, describe, expect, it, test } from 'vitest';
import { fakeClock, type FakeClock } from '../../testing/fake-clock.ts';
import { fanslySite } from '../../shared/fansly/site.ts';
import { layOutPage } from '../testing/laid-out-page.ts';
import { viewPage } from '../readers/page-view.ts';
import { createChatIdentities, type ChatIdentities } from './identities.ts';
import { normalizeMessagingIdentity } from './messaging-groups.ts';
import { createOpenChat } from './open-chat.ts';
import { readOpenFan } from './open-fan.ts';
import { visibleChatProfileIdentity } from './profile-link.ts';

/**
 * The handle has its "@" here, while the answer below gives the bare username, so matching against
 * this also checks that the sign is added.
 */
const anna = { groupId: '501', accountId: '100000001', handle: '@anna' };
/**
 * Only Anna is among the accounts of every answer. A row for another fan must bring the names
 * itself, under `partner`.
 */
const groups = (...rows: object[]) => ({
  success: true,
  response: {
    data: rows,
    aggregationData: {
      accounts: [{ id: anna.accountId, username: 'anna', displayName: 'Anna', avatar: { url: 'https://a' } }],
    },
  },
});
/**
 * Without a name of its own: handle, name and picture come from the account with the same id.
 */
const annasRow = { groupId: anna.groupId, partnerAccountId: anna.accountId };

let clock: FakeClock;
let requests: number;
let answer: () => Response;
let identities: ChatIdentities;

// What is known lives inside the created object, so each test needs a new one, or the fans of one
// test would reach the next.
beforeEach(() => {
  clock = fakeClock();
  requests = 0;
  // Builds a new response for each request, as a body can be read only once.
  answer = () => Response.json(groups(annasRow));
  identities = createChatIdentities({
    clock,
    site: fanslySite,
    isMessagesView: () => true,
    gateway: {
      dovraFanslyFetch: async () => {
        requests += 1;
        return answer();
      },
      readFanslyApiHeaders: () => ({}),
      isReadyForOwnWork: () => true,
    },
  });
});

// The last row's account number is refused, so no account is looked up and the handle comes from
// the row itself. Such a fan is unverified, and `rememberMessagingIdentities` leaves them out.
test.each([
  [annasRow, { ...anna, displayName: 'Anna', avatarUrl: 'https://a', verified: true }],
  [
    { partner: { id: '200000002', handle: '@sam', name: ' Sam ' } },
    { accountId: '200000002', handle: '@sam', displayName: 'Sam' },
  ],
  [
    { partnerAccountId: '1234567', partnerUsername: 'x' },
    { accountId: '', handle: '@x', verified: false },
  ],
])('reads the fan of a group out of %j', (row, identity) => {
  expect(normalizeMessagingIdentity('501', row, groups().response.aggregationData.accounts)).toMatchObject(
    identity,
  );
});

it('reads the groups once for all who ask, and again after two minutes or by force', async () => {
  // Neither call is awaited before the other starts, so both join one running request and get its
  // count of one group.
  const both = [identities.refreshMessagingIdentities(), identities.refreshMessagingIdentities()];
  expect(await Promise.all(both)).toEqual([1, 1]);
  expect(await identities.refreshMessagingIdentities()).toBe(0);
  expect(requests).toBe(1);
  await identities.refreshMessagingIdentities({ force: true });
  // At exactly 120,000 ms the last answer no longer counts as fresh, as the age must be below
  // that. The three requests are the shared one, the forced one and this one.
  clock.advance(120_000);
  await identities.refreshMessagingIdentities();
  expect(requests).toBe(3);
});

it('tells when a scheduled fan is known, and leaves a group alone that Fansly does not list', async () => {
  let known = 0;
  identities.onIdentified(() => (known += 1));
  // The time of asking is noted before the request starts, so the second "501" sends nothing.
  // "501" and "999" make the two requests.
  for (const group of ['501', '501', '999']) identities.scheduleMessagingIdentity(group);
  await clock.pass(0);
  // Still within two minutes of the last look, so the count stays at two although the group is
  // unknown.
  identities.scheduleMessagingIdentity('999');
  expect([known, requests]).toEqual([1, 2]);
  expect(identities.get('501')).toMatchObject(anna);
});

it("names the account to sell to by Fansly's word alone", async () => {
  // Marked as verified, yet its source says that a link told it. That rules it out as the one to
  // sell to, and the groups are read.
  identities.remember({
    ...anna,
    accountId: '666666666',
    displayName: '',
    avatarUrl: '',
    verified: true,
    source: 'visible-fansly-profile-link',
  });
  expect(await identities.fetchMessagingPartnerAccountId('501')).toBe(anna.accountId);
  expect(await identities.fetchMessagingPartnerAccountId('501')).toBe(anna.accountId);
  expect(requests).toBe(1);
  // A refusal must end in empty text, not in an error or in the fan of another group.
  answer = () => new Response('', { status: 500 });
  expect(await identities.fetchMessagingPartnerAccountId('502')).toBe('');
});

test("the fan in the chat's header wins over links among the messages and in the list", () => {
  // The first link lies too far left for the chat and the second too low for its header, though
  // both bear the expected name. The third is in the header but leads to another site.
  const page = layOutPage(`
    <a href="/user300000003" at="20 200 200 60">Anna</a>
    <a href="/user200000002" at="600 500 200 20">Anna</a>
    <a href="https://elsewhere.example/user999999999" at="700 100 200 40">Anna</a>
    <a href="/user100000001" at="600 100 200 40">anna_lee Gallery</a>`);
  // The label has no "@" and no handle is expected, so its first word, "anna_lee", becomes the
  // handle. The expected "Anna" goes before the rest of the label as the name.
  expect(
    visibleChatProfileIdentity(viewPage(page), '501', { activeChatName: 'Anna' }, () => false),
  ).toMatchObject({
    accountId: '100000001',
    handle: '@anna_lee',
    displayName: 'Anna',
    source: 'visible-fansly-profile-link',
  });
});

describe('the fan of the open chat', () => {
  const rafael = { groupId: '502', partnerAccountId: '200000002' };
  // `rafael` gives the account alone, `named` also what he is called.
  const named = { ...rafael, partner: { username: 'fan7', displayName: 'Rafael' } };
  /** The chat's header with a link to an account, and a message field that names its fan by handle. */
  const shows = (accountId: string, label: string, handle: string) => `
    <a href="/user${accountId}" at="600 100 200 40">${label}</a>
    <textarea placeholder="Message @${handle}" at="500 700 500 40"></textarea>`;
  // All reads of a test share `identities`, so each one may build on what an earlier one has
  // remembered.
  const read = (groupId: string, html: string) =>
    readOpenFan(identities, viewPage(layOutPage(html, `/messages/${groupId}`)), groupId);
  const annasPage = shows(anna.accountId, '<b>Anna</b><i>@anna</i>', 'anna');
  const rafaelsPage = shows(rafael.partnerAccountId, '<b>Rafael</b><i>@fan7</i>', 'fan7');
  const known = { accountId: rafael.partnerAccountId, handle: '@fan7', displayName: 'Rafael' };

  it.each([
    ['whom Fansly has named', [annasRow, named]],
    ['whom only the page shows', []],
  ])('is never the one before, %s', (_case, rows) => {
    identities.rememberMessagingIdentities(groups(...rows));
    expect(read('501', annasPage)).toMatchObject({ ...anna, displayName: 'Anna' });
    // The address has changed, and the page has yet to follow.
    expect(read('502', annasPage)).toMatchObject(
      rows.length ? known : { accountId: '', handle: '', displayName: '' },
    );
    expect(read('502', rafaelsPage)).toMatchObject(known);
  });

  it("is Fansly's, whatever links the page has", () => {
    const creatorsOwn = shows('900000009', 'Ada', 'fan7');
    // Nothing is known of the creator or the group yet, so the header's link is taken for now.
    // Fansly's answer then replaces it, and the same link can't win it back.
    expect(read('502', creatorsOwn)).toMatchObject({ accountId: '900000009' });
    identities.rememberMessagingIdentities(groups(named));
    expect(read('502', creatorsOwn)).toMatchObject(known);
  });

  it('gets the better name, wherever it comes from, and keeps it', () => {
    // A handle stands in while there is no real name. The nameless answer that follows must not
    // wipe it out.
    expect(read('502', shows(rafael.partnerAccountId, '@fan7', 'fan7')).displayName).toBe('@fan7');
    identities.rememberMessagingIdentities(groups(rafael));
    expect(read('502', rafaelsPage)).toMatchObject(known);
    identities.rememberMessagingIdentities(groups({ ...named, partner: { username: 'fan7' } }));
    expect(identities.get('502')).toMatchObject(known);
  });

  it('is never the creator, nor whom a message links, though Fansly does not list the chat', () => {
    const menu = shows('900000009', 'Ada', 'fan7');
    expect(read('502', menu).accountId).toBe('900000009');
    const answer = groups(annasRow);
    // Group 501 is Anna's, so a sender there other than her is the creator. That also drops what
    // her link had left for 502.
    const lastMessage = { senderId: '900000009' };
    Object.assign(answer.response.aggregationData, { groups: [{ id: anna.groupId, lastMessage }] });
    identities.rememberMessagingIdentities(answer);
    const message = '<a href="/user300000003" at="600 500 200 20">my friend</a>';
    // The creator's link is skipped, and the friend's is outside the header and doesn't match
    // "fan7". Only the handle from the message field is left.
    expect(read('502', menu + message)).toMatchObject({ accountId: '', handle: '@fan7' });
    expect(read('502', menu + rafaelsPage)).toMatchObject(known);
  });

  it('is not called by an earlier handle', () => {
    for (const name of ['fan7', 'rafa']) {
      const partner = { username: name, displayName: name };
      identities.rememberMessagingIdentities(groups({ ...rafael, partner }));
    }
    expect(identities.get('502')).toMatchObject({ handle: '@rafa', displayName: 'rafa' });
  });
});

test('the open chat is the one in the address, or the only one with the fan in the header', () => {
  const openAt = (path: string, html = '') =>
    createOpenChat({ window, document: layOutPage(html, path), identities }).resolveActiveGroupId();
  identities.rememberMessagingIdentities(groups(annasRow));
  const header = `<a href="/user${anna.accountId}" at="600 100 200 40">Anna</a>`;

  // The number in the address decides, even though the fan in the header belongs to 501.
  expect(openAt('/messages/777', header)).toBe('777');
  expect(openAt('/messages', header)).toBe('501');
  expect(openAt('/home', header)).toBe('');
  expect(openAt('/messages')).toBe('');
  // Anna now has two groups, so her link no longer tells which one is open.
  identities.rememberMessagingIdentities(groups({ ...annasRow, groupId: '502' }));
  expect(openAt('/messages', header)).toBe('');
});
