import {
  creatorPartitionName,
  linkPartitionName,
  sessionNamespace,
} from '../../../shared/fansly/partitions.ts';
import type { AppWindow } from '../../shell/app-window.ts';

type WithSession = Pick<AppWindow, 'session'>;

function namespaceOf({ session }: WithSession): string {
  const { agency } = session.state.getState().auth;
  return sessionNamespace(agency?.sessionNamespace, agency?.slug, agency?.id);
}

/** The session in which the creator is signed in to Fansly. */
export const partitionOf = (app: WithSession, creatorId: number): string =>
  creatorPartitionName(namespaceOf(app), creatorId);

/** The session in which a creator signs in who isn't stored yet. */
export const linkPartitionOf = (app: WithSession, linkSessionId: string): string =>
  linkPartitionName(namespaceOf(app), linkSessionId);
