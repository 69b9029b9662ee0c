import type { Request } from 'express';
import { refuse } from '../base/errors.ts';

/** The signed-in identity of one request or connection. Field names are those of the stored rows. */
export interface AuthContext {
  sessionId: number;
  user: {
    id: number;
    email: string;
    display_name: string;
    preferred_language: string;
    mfa_enabled: boolean;
  };
  agency: {
    id: number;
    name: string;
    slug: string;
    session_namespace: string | null;
    selected_platforms: string;
    onboarding_step: string;
    onboarding_completed: number;
    onboarding_completed_at: string | null;
  };
  membership: { role: string; status: string };
}

/** What stands behind a request's `auth`: the local session alone, or the cloud's word on it. */
export interface CloudAuthValidation {
  auth: AuthContext | null;
  validated: boolean;
  cached?: boolean;
  revoked?: boolean;
  unavailable?: boolean;
  degraded?: boolean;
  code?: string;
  error?: string;
}

/** Decides whether a local session still stands. */
export type SessionValidator = (token: string, localAuth: AuthContext | null) => Promise<CloudAuthValidation>;

declare module 'express-serve-static-core' {
  interface Request {
    auth: AuthContext | null;
    cloudAuthValidation: CloudAuthValidation;
  }
}

/** The identity of a request that has passed `requireAuth`. */
export function signedIn(request: Request): AuthContext {
  return request.auth ?? refuse(401, 'Authentication required');
}

export const isOwner = (auth: AuthContext): boolean => auth.membership.role === 'owner';
