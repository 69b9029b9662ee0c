import { type Clock, every } from '../../base/clock.ts';
import { smallBytes } from './pauses.ts';
import type { Tie } from './ties.ts';

const stillMs = 6000;
const arrivalMs = 30_000;
const tellMs = 500;

/** How far the last save is. Both are 0 until its size is known. */
export interface SaveProgress {
  sent: number;
  bytes: number;
}

/**
 * Who leaves waits for the last save as long as it moves. Done when it doesn't any more, or when `leaveNow` is called:
 * what isn't saved by then is kept on this computer.
 */
export function watchLastSave(
  clock: Clock,
  ties: () => Tie[],
  tell: (progress: SaveProgress) => void = () => {},
) {
  let leaveNow = () => {};
  const isStill = new Promise<void>((resolve) => (leaveNow = resolve));
  let last = '';
  let movedAt = clock.steady();
  const watching = every(clock, tellMs, () => {
    const progress = { sent: 0, bytes: 0 };
    let patienceMs = stillMs;
    for (const { upload, pulling, pullMs } of ties()) {
      if (pulling) patienceMs += 2 * pullMs;
      if (!upload) continue;
      progress.sent += upload.sent;
      progress.bytes += upload.bytes;
      // The system has taken the rest of it, but the line may need as long again, and then the cloud.
      if (upload.sent === upload.bytes && upload.bytes > smallBytes)
        patienceMs = Math.max(patienceMs, arrivalMs);
    }
    const now = `${progress.sent} ${progress.bytes}`;
    if (now !== last) movedAt = clock.steady();
    last = now;
    if (clock.steady() - movedAt >= patienceMs) leaveNow();
    else tell(progress);
  });
  return { isStill, leaveNow, end: () => watching.cancel() };
}
