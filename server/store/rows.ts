import type * as account from './account-tables.ts';
import type * as agent from './agent-tables.ts';
import type * as crm from './crm-tables.ts';
import type { Row } from './table.ts';

// One type per table, for queries that return whole rows.

export type AgencyRow = Row<typeof account.agencies>;
export type UserRow = Row<typeof account.users>;
export type AgencyMembershipRow = Row<typeof account.agencyMemberships>;
export type UserSessionRow = Row<typeof account.userSessions>;
export type UserDailyReportRow = Row<typeof account.userDailyReports>;
export type PasswordResetTokenRow = Row<typeof account.passwordResetTokens>;
export type AuditLogRow = Row<typeof account.auditLogs>;
export type EmployeeInvitationRow = Row<typeof account.employeeInvitations>;
export type EmailOutboxRow = Row<typeof account.emailOutbox>;
export type CreatorEmployeeAssignmentRow = Row<typeof account.creatorEmployeeAssignments>;

export type CreatorRow = Row<typeof crm.creators>;
export type TagRow = Row<typeof crm.tags>;
export type ScriptRecordRow = Row<typeof crm.scripts>;
export type CreatorMetricRow = Row<typeof crm.creatorMetrics>;
export type FanRow = Row<typeof crm.fans>;
export type FanAliasRow = Row<typeof crm.fanAliases>;
export type FanTagRow = Row<typeof crm.fanTags>;
export type NoteRow = Row<typeof crm.notes>;
export type VaultItemRow = Row<typeof crm.vaultItems>;
export type EventRow = Row<typeof crm.events>;
export type MediaSaleRow = Row<typeof crm.mediaSales>;
export type MessageRow = Row<typeof crm.messages>;
export type DailyStatRow = Row<typeof crm.dailyStats>;
export type RevenueEventRow = Row<typeof crm.revenueEvents>;
export type RevenueLabScanRow = Row<typeof crm.revenueLabScans>;
export type PpvOfferRow = Row<typeof crm.ppvOffers>;
export type PpvOfferMediaRow = Row<typeof crm.ppvOfferMedia>;
export type RevenueGoalRow = Row<typeof crm.revenueGoals>;

export type AiAgentSettingsRow = Row<typeof agent.aiAgentSettings>;
export type AiAgentDraftRow = Row<typeof agent.aiAgentDrafts>;
export type CreatorVoiceProfileRow = Row<typeof agent.creatorVoiceProfiles>;
export type CreatorMessageExampleRow = Row<typeof agent.creatorMessageExamples>;
export type AiMessageFeedbackRow = Row<typeof agent.aiMessageFeedback>;
export type AiGenerationLogRow = Row<typeof agent.aiGenerationLogs>;
export type OndiRuntimeStateRow = Row<typeof agent.ondiRuntimeState>;
export type OndiRuntimeEventRow = Row<typeof agent.ondiRuntimeEvents>;
