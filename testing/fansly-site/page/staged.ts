/** What will go out with the next message, and how it goes out. */
import { api } from './api.ts';
import type { Choice } from './picker.ts';
import { site } from './site.ts';

export interface Staged {
  media: Choice[];
  preview: Choice | null;
  priceCents: number;
}

/**
 * Builds a new object each time, so two messages never share one `media` array.
 */
export const nothingStaged = (): Staged => ({ media: [], preview: null, priceCents: 0 });

interface Chat {
  groupId: string;
  fanId: string;
}

/**
 * The attachments are created first because the message refers to them by id; if that fails, no
 * message goes out. Without media nothing is attached, even if a preview or a price is set.
 */
export async function send({ groupId, fanId }: Chat, content: string, staged: Staged): Promise<void> {
  const attachments = staged.media.length ? await attach(fanId, staged) : [];
  await api('/message', { type: 1, content, groupId, inReplyTo: '', correlationId: '0', attachments });
}

async function attach(fanId: string, staged: Staged) {
  const { preview } = staged;
  // Here the preview, if there is one, travels inside the single attachment as its `previewId`.
  // Otherwise it becomes a second attachment at position 1, built from an empty `Staged` and
  // therefore without a price.
  if (!preview || site.state.look.previewIn === 'medium') return [await attachment(fanId, staged)];
  const beside = { ...nothingStaged(), media: [preview] };
  return [
    await attachment(fanId, { ...staged, preview: null }),
    { ...(await attachment(fanId, beside)), pos: 1 },
  ];
}

async function attachment(fanId: string, { media, preview, priceCents }: Staged) {
  const whitelist = [{ accountId: fanId, permissionFlags: 0 }];
  // The price sits in the permissions, in thousandths of a dollar: 1500 cents become 15000. The
  // `price` in `common` stays 0.
  const permissions = {
    permissionFlags: [{ type: 0, flags: 9, price: priceCents * 10, metadata: '{"1":"{}"}' }],
  };
  const common = { previewId: preview?.mediaId ?? null, permissionFlags: 8, price: 0, whitelist, tags: [] };
  if (media.length === 1) {
    const models = [{ ...common, mediaId: media[0]!.mediaId, permissions }];
    const [made] = await api<{ id: string }[]>('/account/media', models);
    return { contentType: 1, contentId: made!.id, pos: 0 };
  }
  // In a bundle, the preview and the priced permissions belong to the bundle as a whole, so its
  // media are sent without either.
  const accountMediaModels = media.map(({ mediaId }) => ({ ...common, mediaId, previewId: null }));
  const bundle = { ...common, accountMediaModels, permissions };
  const { accountMediaBundles } = await api<{ accountMediaBundles: { id: string }[] }>(
    '/account/media/bundle',
    bundle,
  );
  return { contentType: 2, contentId: accountMediaBundles[0]!.id, pos: 0 };
}
