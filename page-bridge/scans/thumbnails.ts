/** Small previews of Fansly's media, for the app window, which is not signed in there. */
import { trustedFanslyMediaUrl } from '../../shared/fansly/paid-media.ts';
import { createRecent } from '../../shared/recent.ts';
import type { PageContext } from '../context.ts';

const DOWNLOAD_MS = 7_000;
const MAX_BYTES = 16_000_000;
const MAX_RAW_BYTES = 1_500_000;
const REMEMBERED = 100;
const MAX_WIDTH = 560;
const MAX_HEIGHT = 360;
const MAX_TEXT = 850_000;
const ACCEPT = 'image/avif,image/webp,image/apng,image/jpeg,image/*,*/*;q=0.8';

export interface ThumbnailPreview {
  url: string;
  kind: 'image' | 'video' | '';
}

export type ReadThumbnail = (
  values: readonly string[],
  videoValues: readonly string[],
) => Promise<ThumbnailPreview>;

/** Media lie on hosts of their own, which the API's gateway doesn't speak to. */
export function createReadThumbnail({ clock, fetch }: Pick<PageContext, 'clock' | 'fetch'>): ReadThumbnail {
  async function download(url: string, credentials: RequestCredentials): Promise<string> {
    const deadline = new AbortController();
    const timer = clock.after(DOWNLOAD_MS, () => deadline.abort());
    try {
      const response = await fetch(url, {
        credentials,
        cache: 'force-cache',
        headers: { accept: ACCEPT },
        signal: deadline.signal,
      });
      return response.ok ? await compactFanslyThumbnail(await response.blob()) : '';
    } catch {
      return '';
    } finally {
      timer.cancel();
    }
  }

  /** The history of the open chat is read every minute, always with the same pictures. */
  const known = createRecent<string, string>(REMEMBERED);

  return async (values, videoValues) => {
    const videos = new Set(videoValues.map(trustedFanslyMediaUrl));
    for (const url of new Set(values.map(trustedFanslyMediaUrl).filter(Boolean))) {
      if (videos.has(url)) return { url, kind: 'video' };
      // A host that answers everybody refuses requests with cookies.
      const picture = known.get(url) ?? ((await download(url, 'include')) || (await download(url, 'omit')));
      if (!picture) continue;
      known.set(url, picture);
      return { url: picture, kind: 'image' };
    }
    return { url: '', kind: '' };
  };
}

/** The picture as a small JPEG in a data address; empty when there is none in the body. */
async function compactFanslyThumbnail(body: Blob): Promise<string> {
  if (body.size === 0 || body.size > MAX_BYTES) return '';
  try {
    const picture = await createImageBitmap(body);
    const scale = Math.min(1, MAX_WIDTH / picture.width, MAX_HEIGHT / picture.height);
    const size = (length: number) => Math.max(1, Math.round(length * scale));
    const canvas = new OffscreenCanvas(size(picture.width), size(picture.height));
    const surface = canvas.getContext('2d', { alpha: false })!;
    surface.drawImage(picture, 0, 0, canvas.width, canvas.height);
    picture.close();
    const encode = async (quality: number) =>
      dataAddress(await canvas.convertToBlob({ type: 'image/jpeg', quality }));
    const fine = await encode(0.82);
    return fine.length <= MAX_TEXT ? fine : await encode(0.68);
  } catch {
    // A kind of picture that can't be drawn here may still be shown as it is.
    return body.type.startsWith('image/') && body.size <= MAX_RAW_BYTES ? dataAddress(body) : '';
  }
}

const dataAddress = (body: Blob): Promise<string> =>
  new Promise((resolve, reject) => {
    const reader = new FileReader();
    reader.onload = () => resolve(reader.result as string);
    reader.onerror = () => reject(reader.error ?? new Error('Unreadable'));
    reader.readAsDataURL(body);
  });
