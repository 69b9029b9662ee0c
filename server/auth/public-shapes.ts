/*
 * Turns stored users and agencies into the camel-case shapes sent to clients. Fields are copied by
 * name, so a new column stays on the server until it is added here. A missing row gives null, and
 * blank or unset optional fields get defaults.
 */
import type { PublicAgency, PublicUser, Role } from '../../shared/accounts.ts';
import { boolish, parseJsonArray } from '../base/values.ts';

interface StoredUser {
  id: number;
  email: string;
  display_name: string;
  preferred_language: string;
  mfa_enabled: number | boolean;
}

/** A user as the account routes show it. */
export function publicUser(user: StoredUser | null | undefined): PublicUser | null {
  if (!user) return null;
  return {
    id: user.id,
    email: user.email,
    displayName: user.display_name,
    preferredLanguage: user.preferred_language === 'sv' ? 'sv' : 'en',
    mfaEnabled: boolish(user.mfa_enabled),
  };
}

interface StoredAgency {
  id: number;
  name: string;
  slug: string;
  session_namespace?: string | null;
  selected_platforms?: unknown;
  onboarding_step?: string | null;
  onboarding_completed?: unknown;
}

/** An agency as the account routes show it, from a stored row or from an answer that has this shape already. */
export function publicAgency(
  agency: StoredAgency | Partial<PublicAgency> | null | undefined,
  membership?: { role?: string } | null,
): PublicAgency | null {
  if (!agency) return null;
  const row: Partial<StoredAgency> & Partial<PublicAgency> = agency;
  // Either spelling of a field may be present, the stored one winning. `onboarding_completed`
  // needs `??`, since a stored 0 is an answer and `||` would pass over it; for the namespace and
  // the step, `||` lets an empty text fall through to the default.
  return {
    id: row.id!,
    name: row.name!,
    slug: row.slug!,
    sessionNamespace: row.session_namespace || row.sessionNamespace || null,
    selectedPlatforms: parseJsonArray(row.selected_platforms ?? row.selectedPlatforms, [
      'fansly',
    ]) as string[],
    onboardingStep: row.onboarding_step || row.onboardingStep || 'platforms',
    onboardingCompleted: boolish(row.onboarding_completed ?? row.onboardingCompleted),
    role: (membership?.role || 'owner') as Role,
  };
}
