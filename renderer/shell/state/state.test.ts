import { expect, test } from 'vitest';
import { fakeEnvironment } from '../../testing/fake-environment.ts';
import { monthDays } from '../calendar.ts';
import { formatCents } from '../format.ts';
import { createMemoryStorage } from '../memory-storage.ts';
import { textsFor } from '../texts/texts.tsx';
import { openView, railEntries } from '../views/access.ts';
import { creatorSets } from './creator-sets.ts';
import { formatLastSyncAge, lastSyncBadge } from './last-sync.ts';
import { createNavigation } from './navigation.ts';
import { createPreferences, readStoredTheme } from './preferences.ts';

test('the window’s memory outlasts a page and ignores a name that isn’t its own', () => {
  const window = { name: '' };
  createMemoryStorage(window).setItem('crmActiveCreatorId', 12);
  expect(createMemoryStorage(window).getItem('crmActiveCreatorId')).toBe('12');
  for (const name of ['popup', 'dovra:{', 'dovra:null', 'dovra:{"a":{}}']) {
    expect(createMemoryStorage({ name }).getItem('a')).toBeNull();
  }
});

test('a switch goes back when it can’t be stored, and takes the shell’s word when it can', async () => {
  const { memory } = fakeEnvironment();
  let store = async (): Promise<never> => {
    throw new Error('Disk full');
  };
  const preferences = createPreferences(memory, { setFeaturePreferences: () => store() }, 'dark');
  await expect(preferences.toggleFeature('chatEmojiButton', false)).rejects.toThrow('Disk full');
  expect(preferences.state.getState().features.chatEmojiButton).toBe(true);
  store = async () => ({ dailyBriefAutoOpen: false, chatScriptsButton: 'no' }) as never;
  expect(await preferences.toggleFeature('dailyBriefAutoOpen', false)).toMatchObject({
    dailyBriefAutoOpen: false,
    chatScriptsButton: true,
  });
});

test('a stored theme wins over the system’s', () => {
  const { memory } = fakeEnvironment({ stored: { dovraTheme: 'light' } });
  expect(readStoredTheme(memory, () => false)).toBe('light');
  memory.setItem('dovraTheme', 'blue');
  expect([true, false].map((light) => readStoredTheme(memory, () => light))).toEqual(['light', 'dark']);
});

const views = [
  { id: 'fansly', needsCreator: true },
  { id: 'employees', needsCreator: true, ownersOnly: true },
  { id: 'settings' },
] as const;
const creator = (status: string, id = 'handle:x') => ({ status, platform_creator_id: id }) as never;

test.each([
  ['no creator', [], true, 'employees*', 'settings'],
  ['only the placeholder', [creator('needs-context', 'manual:default')], true, 'employees*', 'settings'],
  ['only paused creators', [creator('inactive')], true, 'employees', 'settings'],
  ['a working creator', [creator('active')], true, 'employees', 'employees'],
  ['a working creator, as a manager', [creator('active')], false, undefined, 'fansly'],
  ['no creator, as a manager', [], false, undefined, 'fansly'],
])('with %s the employees page is locked or opens as it should', (_name, creators, owner, entry, opened) => {
  const sets = creatorSets(creators);
  const found = railEntries(views, owner, { ...sets, status: 'ready' }).find(({ id }) => id === 'employees');
  expect(found && found.id + (found.locked ? '*' : '')).toBe(entry);
  expect(openView('employees', views, owner, sets)?.id).toBe(opened);
});

test('an analysis opens on its creator, and on today and the overview unless told otherwise', () => {
  const navigation = createNavigation(fakeEnvironment({ stored: { crmActiveCreatorId: '3' } }).memory);
  navigation.openAnalysis('analytics', { creatorId: 'all', compare: true, range: '30d' });
  expect(navigation.state.getState()).toMatchObject({
    view: 'analytics',
    activeCreatorId: '3',
    analysis: { compare: true, range: '30d', date: '', focus: 'overview' },
  });
  navigation.openAnalysis(undefined, { creatorId: 5 });
  expect(navigation.state.getState()).toMatchObject({
    view: 'income',
    activeCreatorId: '5',
    analysis: { compare: false, range: '30d' },
  });
});

const now = Date.parse('2026-05-01T12:00:00Z');
const ago = (seconds: number) => new Date(now - seconds * 1000).toISOString();
const day = 86_400;

test.each([
  [ago(-50), 'just now'],
  [ago(90), '1m ago'],
  [ago(7200), '2h ago'],
  [ago(2 * day), '2d ago'],
  [ago(29 * day), '4w ago'],
  [ago(45 * day), '1mo ago'],
  [ago(400 * day), '1y ago'],
  ['soon', 'Not synced'],
])('%s was synced %s', (instant, age) => {
  expect(formatLastSyncAge(instant, now, textsFor('en').t)).toBe(age);
});

test('the badge follows the creator that was synced last, or the chosen one', () => {
  const { t } = textsFor('sv');
  const creators = [
    { id: 1, last_sync_at: null },
    { id: 2, last_sync_at: ago(300) },
  ];
  expect(lastSyncBadge(creators, 'all', now, t)).toBe('Senast synkad: 5m sedan');
  expect(lastSyncBadge(creators, '1', now, t)).toBe('Senast synkad: Väntar på första synken');
  expect(lastSyncBadge([], 'all', now, t)).toBe('');
});

test('money and days', () => {
  expect([
    formatCents(123450),
    formatCents(),
    formatCents(-1200),
    formatCents(500, 'EUR'),
    formatCents(NaN),
  ]).toEqual(['$1,234.50', '$0.00', '-$12.00', '€5.00', '$0.00']);
  const february = monthDays('2028-02-10');
  expect([february.length, february.at(-1)?.iso]).toEqual([29, '2028-02-29']);
});
