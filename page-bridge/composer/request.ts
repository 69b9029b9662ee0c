/** What a staging request asks to be sent. */
import type { JobFields } from '../relay.ts';
import { firstText } from '../../shared/fansly/records.ts';
import { readMedia, readPrice, type MediaReference } from '../vault/media-reference.ts';

/** A person waits for their message. It goes ahead of what the page reads in the background. */
export const STAGING_PRIORITY = 50;

export interface StageRequest {
  text: string;
  priceCents: number;
  paidMedia: MediaReference[];
  previewMedia: MediaReference[];
  isQuick: boolean;
}

export function readStageRequest(fields: JobFields): StageRequest {
  const priceCents = readPrice(fields.priceCents);
  const paidMedia = readMedia(fields.paidMedia);
  const previewMedia = readMedia(fields.previewMedia);
  const request = { text: firstText(fields.text), priceCents, isQuick: fields.stageMode === 'quick' };
  // A price without anything to sell can only mean the previews.
  const sellsPreviews = priceCents > 0 && paidMedia.length === 0;
  if (!sellsPreviews) return { ...request, paidMedia, previewMedia };
  return { ...request, paidMedia: previewMedia.map((item) => ({ ...item, role: 'paid' })), previewMedia: [] };
}
