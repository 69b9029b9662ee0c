import type { OndiMediaItem } from './desktop-bridge.ts';

/** What one agent message may carry: two media, and one preview behind them. */
export function limitOndiMediaItems(items: unknown): OndiMediaItem[] {
  const media = Array.isArray(items) ? (items as OndiMediaItem[]) : [];
  const isPreview = (item: OndiMediaItem) => item?.role === 'preview';
  return [
    ...media.filter((item) => !isPreview(item)).slice(0, 2),
    ...media.filter((item) => isPreview(item)).slice(0, 1),
  ];
}
