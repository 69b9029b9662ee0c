/*
 * Derives row types from the table constants of three modules through `Row`, so a changed column
 * definition there reaches the queries' types without an edit here. All imports are type imports,
 * so nothing of this remains at run time.
 */
import type * as account from './account-tables.ts';
import type * as agent from './agent-tables.ts';
import type * as crm from './crm-tables.ts';
import type { Row } from './table.ts';

// For queries that return whole rows.

export type AgencyRow = Row<typeof account.agencies>;
export type UserRow = Row<typeof account.users>;
export type EmployeeInvitationRow = Row<typeof account.employeeInvitations>;

/**
 * A query that reads fewer columns narrows the type, as `Candidate` in revenue-history.ts does
 * with `Pick`. The compiler doesn't compare such a type with the SQL text, so the SELECT list and
 * the type have to be changed together.
 */
export type CreatorRow = Row<typeof crm.creators>;
export type TagRow = Row<typeof crm.tags>;
export type ScriptRecordRow = Row<typeof crm.scripts>;
export type FanRow = Row<typeof crm.fans>;
export type NoteRow = Row<typeof crm.notes>;
export type VaultItemRow = Row<typeof crm.vaultItems>;
export type EventRow = Row<typeof crm.events>;
export type MediaSaleRow = Row<typeof crm.mediaSales>;
export type MessageRow = Row<typeof crm.messages>;
export type DailyStatRow = Row<typeof crm.dailyStats>;
export type RevenueEventRow = Row<typeof crm.revenueEvents>;
export type PpvOfferRow = Row<typeof crm.ppvOffers>;

export type AiAgentSettingsRow = Row<typeof agent.aiAgentSettings>;
export type AiAgentDraftRow = Row<typeof agent.aiAgentDrafts>;
export type CreatorVoiceProfileRow = Row<typeof agent.creatorVoiceProfiles>;
export type CreatorMessageExampleRow = Row<typeof agent.creatorMessageExamples>;
export type AiGenerationLogRow = Row<typeof agent.aiGenerationLogs>;
export type OndiRuntimeStateRow = Row<typeof agent.ondiRuntimeState>;
export type OndiRuntimeEventRow = Row<typeof agent.ondiRuntimeEvents>;
