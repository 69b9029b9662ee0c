/** What a staging request asks to be sent. */
import type { JobFields } from '../relay.ts';
import { firstText, recordOf } from '../../shared/fansly/records.ts';
import type { StagedFor } from '../../shared/fansly/staging.ts';
import { readMedia, readPrice, type MediaReference } from '../vault/media-reference.ts';

/** A person waits for their message. It goes ahead of what the page reads in the background. */
export const STAGING_PRIORITY = 50;

export interface StageRequest {
  text: string;
  priceCents: number;
  paidMedia: MediaReference[];
  previewMedia: MediaReference[];
  isQuick: boolean;
  stagedFor: StagedFor;
  /** Nothing is sent. The answer tells what became of an earlier request that was the same. */
  onlyLook: boolean;
}

export function readStageRequest(fields: JobFields): StageRequest {
  const priceCents = readPrice(fields.priceCents);
  const paidMedia = readMedia(fields.paidMedia);
  const previewMedia = readMedia(fields.previewMedia);
  const request = {
    text: firstText(fields.text),
    priceCents,
    isQuick: fields.stageMode === 'quick',
    stagedFor: readStagedFor(fields.stagedFor),
    onlyLook: fields.onlyLook === true,
  };
  // A preview is one only beside something that is sold. By themselves, or for free, they are media like all others.
  if (priceCents > 0 && paidMedia.length > 0) return { ...request, paidMedia, previewMedia };
  const previews = previewMedia.map((item) => ({ ...item, role: 'paid' }));
  return { ...request, paidMedia: [...paidMedia, ...previews], previewMedia: [] };
}

function readStagedFor(value: unknown): StagedFor {
  const { id, groupId, handle, until } = recordOf(value);
  return {
    id: firstText(id),
    groupId: firstText(groupId),
    handle: firstText(handle),
    until: Number(until) || Infinity,
  };
}
