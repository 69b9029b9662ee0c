import { z } from 'zod';
import type { PageChannels } from './page-channels.ts';

const point = z.object({ x: z.unknown().optional(), y: z.unknown().optional() });

/** Some controls of Fansly's pages only believe the user's own mouse, so a page may ask for a real click in itself. */
export function answerNativeClicks(channels: Pick<PageChannels, 'answer'>): void {
  channels.answer('fansly:inject-click', point, async (at, page) => {
    const [x, y] = [at.x, at.y].map((value) => Math.round(Number(value ?? 0))) as [number, number];
    if (!Number.isFinite(x) || !Number.isFinite(y)) return { ok: false, reason: 'bad_coords' };
    const { url } = page;
    try {
      await page.focus();
      // What lay there in one chat may be anything in the next.
      if (page.url !== url) return { ok: false, reason: 'chat_changed' };
      await page.click(x, y);
      return { ok: true, x, y };
    } catch (error) {
      return { ok: false, reason: (error as Error).message || 'inject_failed' };
    }
  });
}
