/** Creators' open chats in the real shell, on the stand-in of the Fansly site, with the bridge in their pages. */
import { expect, vi } from 'vitest';
import { type AppCreator, startAppOnFansly } from '../../testing/fansly-site/app.ts';
import type { Look } from '../../testing/fansly-site/creator.ts';
import type { StageResult } from '../composer/result.ts';

export type OpenChat = Awaited<ReturnType<typeof openChats>>['chats'][number];

export async function openChats(looks: Partial<Look>[], options: { now?: () => number } = {}) {
  const app = await startAppOnFansly({ creators: looks, ...options });
  const { site, creators, embed, window } = app;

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
      /** As the window asks for it. */
      stage: (payload: object) => {
        const args = [creator.partition, payload, String(creator.id)].map((arg) => JSON.stringify(arg));
        return window.run<StageResult>(`crmDesktop.stageFanslyComposer(${args.join()})`);
      },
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
