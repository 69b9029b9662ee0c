import type { Reader } from '../../store/database.ts';
import { PLACEHOLDER_CREATOR_ID } from '../../store/defaults.ts';
import { allTables, columns } from '../../store/schema.ts';

/**
 * The tables that a workspace's copies hold: state key and table name, parents before the rows that name them.
 * Accounts, sessions, invitations, assignments and the audit trail are no part of it; `creator_access` tells who works
 * with whom, `ondi_leases` which machine answers for whom, and `workspace_saves` whose work the copy holds.
 */
export const desktopStateTables = [
  ['creators', 'creators'],
  ['creatorAccess', 'creator_access'],
  ['workspaceCalendar', 'workspace_calendar'],
  ['tags', 'tags'],
  ['fans', 'fans'],
  ['fanAliases', 'fan_aliases'],
  ['fanTags', 'fan_tags'],
  ['notes', 'notes'],
  ['vaultItems', 'vault_items'],
  ['scripts', 'scripts'],
  ['messages', 'messages'],
  ['events', 'events'],
  ['mediaSales', 'media_sales'],
  ['dailyStats', 'daily_stats'],
  ['revenueCoverage', 'revenue_coverage'],
  ['creatorMetrics', 'creator_metrics'],
  ['revenueEvents', 'revenue_events'],
  ['revenueLabScans', 'revenue_lab_scans'],
  ['ppvOffers', 'ppv_offers'],
  ['ppvOfferMedia', 'ppv_offer_media'],
  ['revenueGoals', 'revenue_goals'],
  ['aiAgentSettings', 'ai_agent_settings'],
  ['aiAgentDrafts', 'ai_agent_drafts'],
  ['creatorVoiceProfiles', 'creator_voice_profiles'],
  ['creatorMessageExamples', 'creator_message_examples'],
  ['aiMessageFeedback', 'ai_message_feedback'],
  ['aiGenerationLogs', 'ai_generation_logs'],
  ['ondiRuntimeState', 'ondi_runtime_state'],
  ['ondiRuntimeEvents', 'ondi_runtime_events'],
  ['ondiLeases', 'ondi_leases'],
  ['workspaceSaves', 'workspace_saves'],
] as const;

export type StateKey = (typeof desktopStateTables)[number][0];

/** Chosen by the agency they name. The others follow the creator, fan or offer that they belong to. */
const chosenByAgency = new Set([
  'creators',
  'tags',
  'scripts',
  'ppv_offers',
  'revenue_goals',
  'ai_agent_settings',
  'ai_agent_drafts',
  'workspace_calendar',
  'workspace_saves',
]);

/** Held rows of the placeholder in older copies. */
const mixed = new Set([...chosenByAgency, 'ppv_offer_media']);

export interface Link {
  column: string;
  parent: string;
  nullable: boolean;
  /** Without its parent the row means nothing, or something else. */
  required: boolean;
  /**
   * Older versions chose rows by their agency alone, those of the hidden placeholder creator included, which itself
   * stayed out. So their copies may name it and what belongs to it.
   */
  mayDangle: boolean;
}

/** Columns that hold a list of rows' ids as JSON. */
export const listsOfIds: Readonly<Record<string, { column: string; parent: string } | undefined>> = {
  ai_agent_settings: { column: 'ppv_sequence', parent: 'scripts' },
};

const inWorkspace = new Set<string>(desktopStateTables.map(([, table]) => table));
const definitions = new Map(allTables.map((table) => [table.name, table]));

/** The columns of a table that name rows of other workspace tables. */
export const linksOf = (table: string): Link[] =>
  Object.entries(definitions.get(table)!.columns).flatMap(([column, text]) => {
    const parent = /REFERENCES (\w+)/.exec(text)?.[1];
    if (!parent || !inWorkspace.has(parent)) return [];
    const nullable = !text.includes('NOT NULL');
    // Without its creator a creator's goal would turn into the agency's.
    const required = !nullable || table === 'revenue_goals';
    const mayDangle = mixed.has(table) || (parent !== 'creators' && mixed.has(parent));
    return [{ column, parent, nullable, required, mayDangle }];
  });

/**
 * The condition for a row to be among the agency's. The hidden placeholder creator stays out, and with it every row
 * that can't do without it, so that no copy ever names a row that it doesn't hold.
 */
function isChosen(table: string, row: string): string {
  const conditions = linksOf(table)
    .filter(({ required }) => required)
    .map((link) => `${link.nullable ? `${row}.${link.column} IS NULL OR ` : ''}${isLinked(link, row)}`)
    .map((condition) => `(${condition})`);
  if (chosenByAgency.has(table)) conditions.push(`${row}.agency_id = @agencyId`);
  if (table === 'creators') conditions.push(`${row}.platform_creator_id <> '${PLACEHOLDER_CREATOR_ID}'`);
  return conditions.join(' AND ');
}

function isLinked({ column, parent }: Link, row: string): string {
  // An agency has few creators, so they are listed once. The plus sign keeps the rows in the order of their ids.
  if (parent === 'creators') {
    return `+${row}.${column} IN (SELECT id FROM creators WHERE ${isChosen(parent, 'creators')})`;
  }
  const other = `${row}_${column}`;
  return `EXISTS (SELECT 1 FROM ${parent} ${other} WHERE ${other}.id = ${row}.${column} AND ${isChosen(parent, other)})`;
}

export interface WorkspaceQuery {
  columns: string[];
  /** Column name to the expression for its value: an optional link to a row that stays out is empty. */
  values: Record<string, string>;
  /** The rest of the statement, with the parameter `agencyId`. */
  from: string;
}

/** How to read the agency's rows of one workspace table, in a stable order. */
export function workspaceQuery(db: Reader, table: string): WorkspaceQuery {
  const optional = new Map(
    linksOf(table)
      .filter(({ required }) => !required)
      .map((link) => [link.column, link]),
  );
  const names = columns(db, table);
  const values = names.map((name) => {
    const link = optional.get(name);
    return [name, link ? `CASE WHEN ${isLinked(link, 'own')} THEN own.${name} END` : `own.${name}`];
  });
  const order = names.includes('id')
    ? ['id']
    : ['creator_id', 'fan_id', 'tag_id', 'day', 'email', 'agency_id'].filter((name) => names.includes(name));
  return {
    columns: names,
    values: Object.fromEntries(values) as Record<string, string>,
    from: `FROM ${table} own WHERE ${isChosen(table, 'own')} ORDER BY ${order.map((name) => `own.${name}`).join(', ')}`,
  };
}
