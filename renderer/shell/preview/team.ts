/*
 * Supplies the signed-in owner, the creators and the employees that every preview screen starts
 * from, as ready answers to three requests. Times are counted back from the moment this module
 * loads, so the examples look recent whenever a preview is opened. The preview's fetch finds an
 * answer by method and path, and its sign-in and its loading of creators and employees depend on
 * them.
 */
import type { AuthPayload, TeamItem } from '../../../shared/accounts.ts';
import type { CreatorWithStats } from '../../../shared/creators.ts';
import type { Examples } from '../screen-group.ts';

// The agency that the examples of all screens belong to.

const opened = Date.now();
/**
 * A negative number gives a time to come: -86,400 is one day ahead.
 */
const secondsAgo = (seconds: number) => new Date(opened - seconds * 1000).toISOString();

/** A picture that needs no network: a head and shoulders before a coloured ground. */
const portrait = (ground: string, figure: string) =>
  `data:image/svg+xml,${encodeURIComponent(
    `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 80 80"><rect width="80" height="80" fill="${ground}"/>` +
      `<g fill="${figure}"><circle cx="40" cy="31" r="15"/><ellipse cx="40" cy="76" rx="27" ry="25"/></g></svg>`,
  )}`;

function creator(
  id: number,
  name: string,
  colours: [ground: string, figure: string],
  rest: Pick<
    CreatorWithStats,
    'followers_count' | 'employee_count' | 'fan_count' | 'verified_revenue_cents'
  > & {
    synced: number;
    gender?: CreatorWithStats['gender'];
  },
): CreatorWithStats {
  // These two are taken out so that the spread below adds only the counts; synced is no field of a
  // creator.
  const { synced, gender = 'female', ...counts } = rest;
  return {
    id,
    platform_creator_id: `fansly_${name.toLowerCase()}`,
    handle: `@${name.toLowerCase()}.north`,
    display_name: name,
    avatar_url: portrait(...colours),
    gender,
    is_visible: 1,
    status: 'active',
    connection_status: 'connected',
    connection_health: 'connected',
    last_sync_at: secondsAgo(synced),
    ...counts,
  };
}

/**
 * The ids are what the address's creator parameter refers to: creator=2 opens with Selma. Revenue
 * is in cents, so 348,200 stands for 3,482.00.
 */
export const previewCreators: CreatorWithStats[] = [
  creator(1, 'Mira', ['#2c6e7d', '#d9eef1'], {
    followers_count: 2841,
    employee_count: 2,
    fan_count: 112,
    verified_revenue_cents: 348_200,
    synced: 240,
  }),
  creator(2, 'Selma', ['#8a5a83', '#f3e3f0'], {
    followers_count: 1914,
    employee_count: 1,
    fan_count: 78,
    verified_revenue_cents: 261_300,
    synced: 720,
  }),
  creator(3, 'Nova', ['#a3703a', '#f8ead7'], {
    followers_count: 3288,
    employee_count: 3,
    fan_count: 94,
    verified_revenue_cents: 332_500,
    synced: 1740,
    gender: 'transgender',
  }),
];

const employee = (id: number, name: string): TeamItem => ({
  kind: 'member',
  id,
  email: `${name.split(' ')[0]!.toLowerCase()}@example.com`,
  display_name: name,
  role: 'manager',
  status: 'active',
  created_at: secondsAgo(40 * 86_400),
  assigned_creator_count: 3,
});

/**
 * Work for a signed-in user only starts when the authenticated flag, the user and the agency are
 * all there. The session ends a day after loading.
 */
const identity: AuthPayload = {
  authenticated: true,
  expiresAt: secondsAgo(-86_400),
  user: {
    id: 1,
    email: 'astrid@example.com',
    displayName: 'Astrid',
    preferredLanguage: 'en',
    mfaEnabled: false,
  },
  agency: {
    id: 1,
    name: 'Northlight Agency',
    slug: 'northlight',
    sessionNamespace: 'marketing-preview',
    selectedPlatforms: ['fansly'],
    onboardingStep: 'done',
    onboardingCompleted: true,
    role: 'owner',
  },
};

/**
 * The preview puts this entry before those of the screen groups, so for the same route its answer
 * wins.
 */
export const team: Examples = {
  answers: {
    'GET /api/auth/me': identity,
    'GET /api/creators': previewCreators,
    'GET /api/employees': [employee(11, 'Jonas Ek'), employee(12, 'Ebba Holm'), employee(13, 'Liv Dahl')],
  },
  screens: {},
};
