/**
 * A creator's open chat in the real shell, on the stand-in of the Fansly site, with the bridge in the page. The shell
 * here only passes requests on.
 */
import { expect, vi } from 'vitest';
import type { Platform } from '../../desktop/platform/platform.ts';
import { type AppCreator, startAppOnFansly } from '../../testing/fansly-site/app.ts';
import type { Look } from '../../testing/fansly-site/creator.ts';
import type { StageResult } from '../composer/result.ts';
import bridge from '../main.ts?script';

export type OpenChat = Awaited<ReturnType<typeof openChats>>['chats'][number];

export async function openChats(looks: Partial<Look>[]) {
  const app = await startAppOnFansly({
    creators: looks,
    script: { source: bridge, address: 'file:///bridge' },
  });
  const { site, creators, embed, platform } = app;
  const ask = listen(platform);

  async function openChat({ fansly, ...creator }: AppCreator) {
    const sam = site.world.addFan({ username: 'sam', displayName: 'Sam' });
    const chat = site.world.openChat(fansly, sam);
    // More than the picker shows at first.
    for (let count = 0; count < 70; count += 1) fansly.addMedium();
    const page = await embed({ fansly, ...creator }, `/messages/${chat.groupId}`);
    await vi.waitFor(async () => expect(await page.run('document.body.innerText')).toContain('@sam'), 10_000);
    return {
      page,
      chat,
      fansly,
      site,
      /** A medium of the vault, as a script names it. */
      medium: (filename: string, role = 'paid') => {
        const { id, mediaId } = fansly.addMedium({ filename });
        return { account_media_id: id, media_id: mediaId, custom_filename: filename, role };
      },
      stage: (payload: object) => ask(page, 'dovra-stage-composer', payload) as Promise<StageResult>,
      /** What the fan sees of each message: the text, and what its media cost in cents. */
      received: () =>
        chat.messages.map(({ content, attachments }) => {
          const sold = [...fansly.media, ...fansly.bundles].filter(({ id }) =>
            attachments.some(({ contentId }) => contentId === id),
          );
          return [
            content,
            ...sold.map(({ permissions }) => (permissions.permissionFlags[0]?.price ?? 0) / 10),
          ];
        }),
    };
  }

  return { ...app, chats: await Promise.all(creators.map(openChat)) };
}

function listen({ messages }: Platform) {
  const waiting = new Map<string, (result: unknown) => void>();
  let requests = 0;
  messages.listen('dovra-internal-stage-result', (payload) => {
    const { requestId, result } = payload as { requestId: string; result: unknown };
    waiting.get(requestId)?.(result);
  });
  return (page: { send(channel: string, payload: unknown): void }, channel: string, payload: object) =>
    new Promise<unknown>((resolve) => {
      const __requestId = String((requests += 1));
      waiting.set(__requestId, resolve);
      page.send(channel, { ...payload, __requestId });
    });
}
