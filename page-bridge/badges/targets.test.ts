// @vitest-environment happy-dom
import { expect, it, test } from 'vitest';
import type { FanIdentity } from '../chat/messaging-groups.ts';
import { viewPage } from '../readers/page-view.ts';
import { layOutPage } from '../testing/laid-out-page.ts';
import { upsertFanSpendTag } from './drawing.ts';
import { identityLabelScore } from './labels.ts';
import {
  activeConversationTagTarget,
  messageGroupIdFromNode,
  visibleConversationTagTargets,
} from './targets.ts';

const fan = (groupId: string, displayName: string, handle = ''): FanIdentity => ({
  groupId,
  accountId: `7000000${groupId}`,
  handle,
  displayName,
  avatarUrl: '',
  verified: true,
});

const cache = (...fans: FanIdentity[]) => ({
  get: (groupId: string) => fans.find((one) => one.groupId === groupId),
  all: () => fans.values(),
});

const row = (top: number, name: string, address = '') => `
  <a href="${address}" role="link" at="0 ${top} 400 60">
    <div at="60 ${top} 300 60"><strong at="60 ${top} 80 20">${name}</strong><p at="60 ${top + 20} 200 20">Hello</p></div>
  </a>`;

const labels = (targets: { identity: FanIdentity; label: Element }[]) =>
  targets.map(({ identity, label }) => [identity.displayName, label.tagName, label.textContent]);

it("finds the rows on screen by their links, one for each fan, and the open chat's header", () => {
  const [sam, kim, low] = [fan('1000001', 'Sam'), fan('1000002', 'Kim'), fan('1000003', 'Low')];
  const document = layOutPage(`
    ${row(110, 'Sam', '/messages/1000001')} ${row(170, 'Sam', '/messages/1000001')}
    ${row(230, 'Kim', '/messages/1000002?x')} ${row(900, 'Low', '/messages/1000003')}
    <a href="/user70000001000002" at="600 60 200 40"><strong at="640 60 60 20">Kim</strong></a>`);
  const identities = cache(sam, kim, low);
  expect(labels(visibleConversationTagTargets(viewPage(document), identities))).toEqual([
    ['Sam', 'STRONG', 'Sam'],
    ['Kim', 'STRONG', 'Kim'],
  ]);
  const openChat = { resolveActiveGroupId: () => kim.groupId };
  const header = () => activeConversationTagTarget(viewPage(document), identities, openChat);
  expect(header()).toBeNull();
  document.body.insertAdjacentHTML('beforeend', '<textarea at="500 740 500 40"></textarea>');
  expect(header()?.label.getBoundingClientRect().top).toBe(60);
});

it('finds rows without links by the longest name in them, also after they have a badge', () => {
  const [ann, anna] = [fan('1000001', 'Anna'), fan('1000002', 'Anna Maria')];
  const document = layOutPage(`${row(110, 'Anna Maria')} ${row(170, 'Anna')}`);
  const find = () => visibleConversationTagTargets(viewPage(document), cache(ann, anna));
  const [target] = find();
  expect(target?.identity).toBe(anna);
  upsertFanSpendTag(target!, {
    accountId: anna.accountId,
    totalSpendCents: 123_450,
    tier: { id: 'whale', label: 'WHALE', minimumCents: 10_000 },
    verified: true,
    source: 'fansly-earnings-api',
    fetchedAt: '',
    cachedAt: 0,
  });
  expect(target!.label.parentElement?.textContent).toContain('Anna MariaWHALE$1,234.50');
  expect(labels(find())).toEqual([
    ['Anna Maria', 'STRONG', 'Anna Maria'],
    ['Anna', 'STRONG', 'Anna'],
  ]);
});

test.each([
  ['/messages/123456', '123456'],
  ['/messages/12345', ''],
  ['/x?groupId=1234567&y', '1234567'],
  ['/chat/123456x', ''],
])('%s leads to the group "%s"', (address, group) => {
  const document = layOutPage(`<div data-href="${address}"><p><b>Name</b></p></div>`);
  expect(messageGroupIdFromNode(document.querySelector('b')!)).toBe(group);
});

test.each([
  ['@anna', '0 110 80 20', 16],
  ['anna 5 min', '0 110 80 20', 12],
  ['hi @anna', '0 110 80 20', 10],
  ['joannas', '0 110 80 20', 7],
  ['anna', '0 100 80 20', -1],
  ['anna', '0 110 80 160', -1],
  ['somebody', '0 110 80 20', -1],
])('the label "%s" at %s is worth %s', (text, at, score) => {
  const document = layOutPage(`<i at="${at}">${text}<u></u><u></u><u></u></i>`);
  const found = identityLabelScore(document.querySelector('i')!, fan('1000001', 'Anna'), 'list');
  expect(Math.ceil(found)).toBe(score);
});
