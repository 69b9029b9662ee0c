/** The names of the sessions in which creators are signed in to Fansly. */

/** Names become folders that get cleared, so nothing but plain characters may follow the prefix. */
export const isFanslyPartition = (name: string): boolean =>
  /^persist:fansly-crm(-[A-Za-z0-9_-]+)?$/.test(name);

/** Names the session in which the shell has read what it reports to the service. */
export const SESSION_HEADER = 'x-dovra-fansly-session';

interface CreatorOfAgency {
  id: number;
  agency_session_namespace?: string | null;
}

/** The session in which a creator works: the one of the page that the window embeds. */
export function interactivePartitionForCreator({ id, agency_session_namespace }: CreatorOfAgency): string {
  return creatorPartitionName(sessionNamespace(agency_session_namespace), id);
}

/** The part of the names that tells agencies apart: the first of the names that there is. */
export const sessionNamespace = (...names: (string | number | null | undefined)[]): string =>
  String(names.find(Boolean) ?? 'local').replace(/[^A-Za-z0-9_-]/g, '-');

export const creatorPartitionName = (namespace: string, creatorId: number): string =>
  `persist:fansly-crm-${namespace}-creator-${creatorId}`;

/** The session in which a creator signs in who isn't stored yet. It only lives until that is done or given up. */
export const linkPartitionName = (namespace: string, linkSessionId: string): string =>
  `persist:fansly-crm-${namespace}-link-${linkSessionId}`;

/** As narrow as the ids that the window makes: what it names gets erased, and an agency may be called "the-link". */
export const isLinkPartition = (name: string): boolean =>
  /-link-([0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}|link-\d+)$/.test(name);

/** 0 for a session of no creator, such as that of a sign-in in progress. */
export function creatorIdFromPartition(name: string): number {
  const digits = /creator-(\d+)$/i.exec(name)?.[1] ?? /creator-(\d+)/i.exec(name)?.[1];
  return Number(digits ?? 0);
}
