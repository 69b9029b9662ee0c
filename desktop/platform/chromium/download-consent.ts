/**
 * Which downloads land in the user's folder without a question: those of the app itself, and of any other page the first,
 * when the user has pressed something for it and the file is one to look at. Nobody is asked twice at the same time.
 */
import type { MessageBox } from '../platform.ts';
import type { Download } from './downloads.ts';
import type { ChromiumPage } from './page.ts';

/** Pictures, films, sound and papers. Whatever else there is may be a program. */
const toLookAt = /\.(jpe?g|png|gif|webp|avif|heic|mp4|m4v|mov|webm|mp3|m4a|aac|wav|ogg|pdf|txt|csv|json)$/i;

interface PageDownloads {
  count: number;
  asking: boolean;
  refused: boolean;
}

export class DownloadConsent {
  readonly #pages = new WeakMap<object, PageDownloads>();

  constructor(
    private readonly pageOf: (targetId: string) => ChromiumPage | undefined,
    private readonly ask: (box: MessageBox) => Promise<number>,
  ) {}

  async maySave({ frameId, url, suggestedFilename }: Download): Promise<boolean> {
    // A frame within a page isn't known by itself. All of them count as one page.
    const page = this.pageOf(frameId);
    if (page?.kind === 'window') return true;
    if (page?.kind === 'hidden') return false;
    const key = page ?? this;
    const downloads = this.#pages.get(key) ?? { count: 0, asking: false, refused: false };
    this.#pages.set(key, downloads);
    if (downloads.asking || downloads.refused) return false;

    downloads.asking = true;
    try {
      const first = downloads.count++ === 0;
      if (first && toLookAt.test(suggestedFilename) && (await page?.takePress())) return true;
      const answer = await this.ask({
        kind: 'info',
        title: hostOf(page?.url ?? url),
        message: `Save "${suggestedFilename}"?`,
        detail: 'Save only what you have asked for. A file may be a program that harms this computer.',
        buttons: ['Allow no more from this page', "Don't save", 'Save'],
        primary: 1,
        cancel: 1,
      });
      downloads.refused = answer === 0;
      return answer === 2;
    } finally {
      downloads.asking = false;
    }
  }
}

function hostOf(url: string): string {
  const address = url.replace(/^blob:/, '');
  return URL.canParse(address) ? new URL(address).host : 'A page';
}
