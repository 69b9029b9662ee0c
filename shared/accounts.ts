/** What the account and team routes ask for and answer. */

export const passwordLimits = { minLength: 12, maxLength: 128 };

/** The terms that a registration has to accept, by their date. */
export const currentTerms = '2026-08-11';

export type Role = 'owner' | 'manager';

export interface PublicUser {
  id: number;
  email: string;
  displayName: string;
  preferredLanguage: 'en' | 'sv';
  mfaEnabled: boolean;
}

export interface PublicAgency {
  id: number;
  name: string;
  slug: string;
  sessionNamespace: string | null;
  selectedPlatforms: string[];
  onboardingStep: string;
  onboardingCompleted: boolean;
  role: Role;
}

/** The answer to a registration, a sign-in or an accepted invitation. */
export interface AuthPayload {
  authenticated: true;
  expiresAt: string;
  user: PublicUser;
  agency: PublicAgency;
  isNewAccount?: boolean;
}

/** A row of the owner's employee list: a member, or an invitation that nobody has accepted yet. */
export interface TeamItem {
  kind: 'member' | 'invitation';
  id: number;
  email: string;
  display_name: string;
  role: Role;
  status: 'active' | 'pending';
  created_at: string;
  assigned_creator_count: number;
  /** The invited creators' ids, as a list or as its JSON text. */
  creator_ids?: string | number[];
  email_delivery_status?: EmailDelivery;
  email_delivery_error?: string | null;
}

export type EmailDelivery = 'sent' | 'outbox_only' | 'failed';

export interface AuditEvent {
  id: number;
  action: string;
  metadata: Record<string, unknown> | null;
  createdAt: string;
  actor: string;
}

export interface AuditPage {
  events: AuditEvent[];
  nextCursor: string | null;
  hasMore: boolean;
}

export interface CloudHealth {
  status: 'connected' | 'degraded';
  code: string;
  lastSuccessAt: string | null;
  mode?: string;
  /** The name of another workspace on this computer that keeps this one out of the cloud. */
  workspace?: string;
  /** Since when there is work that isn't in the cloud, once that is long. */
  waitingSince?: string;
  /** How much of how many bytes of the save under way have left. */
  upload?: { sent: number; bytes: number };
}

/** Every answer to somebody signed in names the time zone in which the workspace counts its days. */
export const timeZoneHeader = 'X-Dovra-Time-Zone';

/** The service dates by Fansly's time. Its answers tell by how many milliseconds that is ahead of this computer's. */
export const clockAheadHeader = 'X-Dovra-Clock-Ahead';
