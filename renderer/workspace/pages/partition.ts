import { creatorPartitionName, sessionNamespace } from '../../../shared/fansly/partitions.ts';
import type { AppWindow } from '../../shell/app-window.ts';

/** The session in which the creator is signed in to Fansly. */
export const partitionOf = (app: Pick<AppWindow, 'session'>, creatorId: number): string =>
  creatorPartitionName(sessionNamespaceOf(app), creatorId);

/** What tells this agency's Fansly sessions from another's on the same machine. */
export function sessionNamespaceOf({ session }: Pick<AppWindow, 'session'>): string {
  const { agency } = session.state.getState().auth;
  return sessionNamespace(agency?.sessionNamespace, agency?.slug, agency?.id);
}
