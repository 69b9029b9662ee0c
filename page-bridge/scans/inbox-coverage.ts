/** How far back an answer of the inbox reaches. */
import { messagingPayloadGroups, messagingPayloadRows } from '../chat/messaging-groups.ts';
import { fanslyTimestampToIso } from '../../shared/fansly/earnings.ts';
import { recordOf } from '../../shared/fansly/records.ts';

export interface InboxCoverage {
  rowCount: number;
  reachesCutoff: boolean;
  oldestMessageAt: string | null;
}

/** One old conversation may stand anywhere on a page, so it takes several to prove that all newer ones are read. */
export function ondiInboxPageCoverage(answer: unknown, cutoff: number): InboxCoverage {
  const rowCount = messagingPayloadRows(answer).length;
  const times = messagingPayloadGroups(answer)
    .map(({ lastMessage }) => Date.parse(messageTime(recordOf(lastMessage).createdAt)))
    .filter((time) => !Number.isNaN(time));
  const enough = rowCount > 0 && times.length >= Math.max(1, Math.ceil(0.7 * rowCount));
  const needed = Math.min(3, Math.max(1, Math.ceil(0.05 * times.length)));
  return {
    rowCount,
    reachesCutoff: enough && times.filter((time) => time <= cutoff).length >= needed,
    oldestMessageAt: times.length ? new Date(Math.min(...times)).toISOString() : null,
  };
}

/** Fansly counts times; other forms are read as dates. */
export function messageTime(createdAt: unknown): string {
  const counted = fanslyTimestampToIso(createdAt);
  if (counted || typeof createdAt !== 'string') return counted;
  const date = new Date(createdAt);
  return Number.isNaN(date.getTime()) ? '' : date.toISOString();
}
