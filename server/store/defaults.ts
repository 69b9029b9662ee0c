import { randomBytes } from 'node:crypto';
import { PLACEHOLDER_CREATOR_ID } from '../../shared/creators.ts';
import { CodedError } from '../base/errors.ts';
import { requireValidAgencyId } from './agencies.ts';
import type { Reader, Writer } from './database.ts';
import type { AgencyRow, CreatorRow } from './rows.ts';

export { PLACEHOLDER_CREATOR_ID };

/** Names an agency's Fansly session partitions. */
export const newSessionNamespace = (): string => randomBytes(12).toString('hex');

/**
 * The query reads whole rows, but this type lets callers see no more than the columns that the
 * constant below can also supply.
 */
export type DefaultAgency = Pick<
  AgencyRow,
  | 'id'
  | 'name'
  | 'slug'
  | 'session_namespace'
  | 'selected_platforms'
  | 'onboarding_step'
  | 'onboarding_completed'
>;

/** Stands in where no agency is stored to fall back on. No row ever belongs to it. */
const unauthenticated: DefaultAgency = {
  id: 0,
  name: 'Unauthenticated',
  slug: 'unauthenticated',
  session_namespace: 'unauthenticated',
  selected_platforms: '[]',
  onboarding_step: 'auth',
  onboarding_completed: 0,
};

/** The agency that records without one belong to. Only databases of older builds have one. */
export const ensureDefaultAgency = (db: Reader): DefaultAgency =>
  db.get<AgencyRow>(`SELECT * FROM agencies WHERE slug = 'local-agency'`) ?? unauthenticated;

/** The agency's placeholder creator, made on first need; nothing when there is no such agency. */
export function ensureDefaultCreator(db: Writer, agencyId: unknown): CreatorRow | undefined {
  let id: number;
  try {
    id = requireValidAgencyId(db, agencyId);
  } catch (error) {
    // A refused agency id becomes undefined, while other failures, such as a database error, still
    // reach the caller.
    if (error instanceof CodedError) return undefined;
    throw error;
  }
  // Run before and after the insert. The insert names no platform, so the second look-up finds the
  // new row through that column's default being 'fansly'.
  const find = () =>
    db.get<CreatorRow>(
      `SELECT * FROM creators WHERE agency_id = ? AND platform = 'fansly' AND platform_creator_id = ?`,
      [id, PLACEHOLDER_CREATOR_ID],
    );
  const existing = find();
  if (existing) return existing;
  db.run(
    `INSERT INTO creators (agency_id, platform_creator_id, handle, display_name, status, is_visible)
     VALUES (?, ?, '@unassigned', 'Unassigned Fansly Model', 'needs-context', 0)`,
    [id, PLACEHOLDER_CREATOR_ID],
  );
  // Reading the row back gives the caller its new id and the column defaults.
  return find();
}

const defaultTags = [
  ['VIP', '#f59e0b'],
  ['Whale', '#ef4444'],
  ['New', '#22c55e'],
  ['Cold', '#38bdf8'],
  ['Needs follow-up', '#a855f7'],
  ['PPV buyer', '#ec4899'],
  ['Do not message', '#64748b'],
] as const;

/** Gives the agency each default tag that it lacks. */
export function seedTagsForAgency(db: Writer, agencyId: number): void {
  for (const [name, color] of defaultTags) {
    // A row that would break a uniqueness rule is skipped and not replaced, so a stored tag keeps
    // its colour.
    db.run('INSERT OR IGNORE INTO tags (agency_id, name, color) VALUES (?, ?, ?)', [agencyId, name, color]);
  }
}

/**
 * Both bodies stand in the default scripts and in the replacements, so that a replaced script
 * reads like a newly seeded one. The {{name}} mark is stored as it is.
 */
const warmBody = 'Missed chatting with you, {{name}}. Want to see one of my pre-recorded sets today?';
const tipBody =
  'If you enjoyed this, tips are always appreciated. I can show you more from my existing collection.';

/**
 * Prices go into price_cents: 1999 is 19.99, and 0 means no price.
 */
const defaultScripts = [
  {
    title: 'Soft welcome',
    category: 'Welcome',
    body: 'Hey {{name}}, lovely to see you here. What kind of content are you most into?',
    price: 0,
  },
  { title: 'Re-engage warm', category: 'Re-engage', body: warmBody, price: 0 },
  {
    title: 'PPV tease',
    category: 'PPV',
    body: 'I have a new private set that fits what you liked last time. Want a preview?',
    price: 1999,
  },
  { title: 'Tip nudge', category: 'Tips', body: tipBody, price: 0 },
  {
    title: 'Renewal save',
    category: 'Renewal',
    body: 'Before you go quiet, I saved something special for my regulars. Want me to unlock it for you?',
    price: 0,
  },
];

/** Gives an agency without any script the default ones. */
export function seedScriptsForAgency(db: Writer, agencyId: number): void {
  if (!(agencyId > 0) || db.get('SELECT 1 FROM scripts WHERE agency_id = ? LIMIT 1', [agencyId])) return;
  for (const { title, category, body, price } of defaultScripts) {
    db.run('INSERT INTO scripts (agency_id, title, category, body, price_cents) VALUES (?, ?, ?, ?, ?)', [
      agencyId,
      title,
      category,
      body,
      price,
    ]);
  }
}

/** Older default bodies promised work on demand. */
const replacedBodies = [
  ['Missed chatting with you, {{name}}. Want me to send you something personal today?', warmBody],
  [
    'If you want me to make this more personal for you, send a tip and tell me exactly what mood you want.',
    tipBody,
  ],
] as const;

/**
 * Compares whole bodies, so a script that somebody has edited keeps its text. A second run changes
 * nothing, because no new body equals an older one.
 */
export function replaceOlderScriptBodies(db: Writer): void {
  for (const [older, body] of replacedBodies)
    db.run('UPDATE scripts SET body = ? WHERE body = ?', [body, older]);
}
