/**
 * Which downloads land in the user's folder without a question: those of the app itself, and of any other page the first,
 * when the user has pressed something for it and the file is one to look at. Each of the others has its question, one after
 * the other.
 */
import type { MessageBox } from '../platform.ts';
import type { Download } from './downloads.ts';
import type { ChromiumPage } from './page.ts';

/** Pictures, films, sound and papers. Whatever else there is may be a program. */
const toLookAt = /\.(jpe?g|png|gif|webp|avif|heic|mp4|m4v|mov|webm|mp3|m4a|aac|wav|ogg|pdf|txt|csv|json)$/i;

/** More than these nobody has asked for. */
const MAX_WAITING = 20;

interface PageDownloads {
  count: number;
  waiting: number;
  turn: Promise<unknown>;
  refused: boolean;
  /** How often the user had loaded the page anew, after which it may ask again. */
  reloads: number;
}

export class DownloadConsent {
  readonly #pages = new WeakMap<object, PageDownloads>();

  constructor(
    private readonly pageOf: (targetId: string) => ChromiumPage | undefined,
    private readonly ask: (box: MessageBox) => Promise<number>,
  ) {}

  async maySave(download: Download): Promise<boolean> {
    // A frame within a page isn't known by itself. All of them count as one page.
    const page = this.pageOf(download.frameId);
    if (page?.kind === 'window') return true;
    if (page?.kind === 'hidden') return false;
    const downloads = this.#downloadsOf(page);
    if (downloads.refused || downloads.waiting === MAX_WAITING) return false;

    downloads.waiting++;
    const answer = downloads.turn.then(() => !downloads.refused && this.#decide(download, page, downloads));
    downloads.turn = answer.catch(() => undefined).finally(() => (downloads.waiting -= 1));
    return answer;
  }

  #downloadsOf(page: ChromiumPage | undefined): PageDownloads {
    const reloads = page?.reloads ?? 0;
    const known = this.#pages.get(page ?? this);
    if (known && known.reloads === reloads) return known;
    const fresh = { count: 0, waiting: 0, turn: Promise.resolve(), refused: false, reloads };
    this.#pages.set(page ?? this, fresh);
    return fresh;
  }

  async #decide(
    { url, suggestedFilename }: Download,
    page: ChromiumPage | undefined,
    downloads: PageDownloads,
  ): Promise<boolean> {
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
  }
}

function hostOf(url: string): string {
  const address = url.replace(/^blob:/, '');
  return URL.canParse(address) ? new URL(address).host : 'A page';
}
