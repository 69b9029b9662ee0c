/** The platform's side of the elements with which the app page embeds other pages. */
import { z } from 'zod';
import type { EmbeddedPageEvents } from '../../../shared/embedded-page-events.ts';
import type { WindowOptions } from '../platform.ts';
import type { PageCommand } from './client/element-protocol.ts';
import type { Frames } from './frames.ts';
import type { ChromiumPage } from './page.ts';
import type { InnerMessage, PageRequest, Pages } from './pages.ts';
import type { ChromiumPartition } from './partition.ts';

const DEFAULT_SIZE = { width: 1280, height: 900 };
const ATTEMPTS = 3;

const id = z.uuid();
const embedRequest = z.object({ id, url: z.string(), partition: z.string().trim() });
const runRequest = z.object({ id, script: z.string() });
/**
 * The id is checked beside the command's own fields; answer() splits the two again and hands the
 * rest to obey().
 */
const command = z.intersection(
  z.object({ id }),
  z.discriminatedUnion('type', [
    z.object({ type: z.literal('send'), channel: z.string(), payload: z.unknown().optional() }),
    z.object({ type: z.literal('load'), url: z.string() }),
    z.object({ type: z.enum(['reload', 'go-back', 'focus', 'remove']) }),
  ]),
);

/**
 * Answers the app page's messages on three channels: embed opens a page, run evaluates a script in
 * it, command steers it. Events go the other way through tell(), marked with the element's id. The
 * map entry is what keeps an id alive: #embed adds it, #remove takes it out, and #open consults it
 * before it tries again.
 */
export class EmbeddedPages {
  /** By the elements' ids. A page that still opens counts, so that commands reach it in order. */
  readonly #pages = new Map<string, Promise<ChromiumPage | null>>();

  constructor(
    private readonly frames: Frames,
    private readonly pages: Pages,
    private readonly partition: (name: string) => ChromiumPartition,
    private readonly options: Pick<WindowOptions, 'embed'>,
    private readonly embedded: (page: ChromiumPage) => void,
  ) {}

  /** The app page's document has been replaced, and its elements with it. */
  clear() {
    // #remove deletes from the map while its keys are being walked, which a Map allows.
    for (const id of this.#pages.keys()) this.#remove(id);
  }

  async answer(app: ChromiumPage, { channel, payload }: InnerMessage): Promise<unknown> {
    if (channel === 'embed') return this.#embed(app, embedRequest.parse(payload));
    if (channel === 'run') {
      const { id, script } = runRequest.parse(payload);
      const page = await this.#pages.get(id);
      if (!page) throw new Error('The page has gone');
      return page.run(script);
    }
    if (channel === 'command') {
      const { id, ...order } = command.parse(payload);
      // This doesn't wait for the page as the other commands do: one that is still opening must
      // leave the map at once, so that a failed attempt isn't repeated.
      if (order.type === 'remove') return this.#remove(id);
      const page = await this.#pages.get(id);
      // A command for an unknown id, or for a page that didn't open, is dropped silently, whereas
      // run throws.
      if (page) await obey(page, order);
    }
    return undefined;
  }

  async #embed(app: ChromiumPage, request: z.infer<typeof embedRequest>): Promise<boolean> {
    const { id, url, partition } = request;
    // The shell is asked about addresses that parse; others are refused without asking it.
    const settings = URL.canParse(url) ? this.options.embed({ url, partition }) : null;
    // An id in use keeps its first page, and a second request for it gets false.
    if (!settings || this.#pages.has(id)) return false;

    // Later properties win, so the size, kind, id and partition given here replace any that the
    // settings bring.
    const opening = this.#open({
      ...settings,
      ...DEFAULT_SIZE,
      kind: 'embedded',
      id,
      partition: this.partition(partition),
      hear: (_page, { scope, channel, payload }) => {
        if (scope === 'embedder') tell(app, id, 'page-message', { channel, payload });
      },
    });
    // Entered before the wait, with no await in between: commands that come meanwhile wait for the
    // same promise, and #open finds the id when it decides on another try.
    this.#pages.set(id, opening);
    const page = await opening;
    if (!page) return false;
    // The listeners must be there before load() below, or the element could miss the first events.
    page.on('ready', (detail) => tell(app, id, 'page-ready', detail));
    page.on('load-finished', (detail) => tell(app, id, 'page-load', detail));
    page.on('navigated', (detail) => tell(app, id, 'page-navigate', detail));
    page.on('titled', (detail) => tell(app, id, 'page-title', detail));
    page.on('load-failed', ({ url, description }) => tell(app, id, 'page-load-failed', { url, description }));
    page.on('crashed', (detail) => tell(app, id, 'page-crashed', detail));
    this.embedded(page);
    // The element hears of a failure by its event.
    page.load(url).catch(() => undefined);
    return true;
  }

  /** A machine that is busy may not get a page ready in time. Its element would stay empty for good. */
  async #open(request: PageRequest & { id: string }): Promise<ChromiumPage | null> {
    // Three tries at most, with a warning after each failure. If the element was removed
    // meanwhile, the loop ends early. Either way the result is null, for which #embed answers
    // false.
    for (let attempt = 1; attempt <= ATTEMPTS; attempt++) {
      try {
        return await this.pages.open(this.frames, request);
      } catch (error) {
        console.warn(`[dovra] A page could not be embedded: ${(error as Error).message}`);
        if (!this.#pages.has(request.id)) break;
      }
    }
    return null;
  }

  #remove(id: string) {
    const page = this.#pages.get(id);
    // The entry goes first, so that later commands no longer find the page. Closing waits for the
    // opening to end, and is skipped if that gave null.
    this.#pages.delete(id);
    void page?.then((open) => open?.close());
  }
}

function tell<Name extends keyof EmbeddedPageEvents>(
  app: ChromiumPage,
  id: string,
  name: Name,
  detail: EmbeddedPageEvents[Name],
) {
  app.sendTo('platform', 'news', { id, name, detail });
}

async function obey(page: ChromiumPage, order: PageCommand): Promise<void> {
  switch (order.type) {
    case 'send':
      page.send(order.channel, order.payload);
      return;
    case 'load':
      // The element's page event tells of a failure. The guard holds as for a link in the page.
      if (URL.canParse(order.url) && page.guard.navigate(order.url) === 'allow')
        page.load(order.url).catch(() => undefined);
      return;
    case 'reload':
      return page.reload();
    case 'go-back':
      return page.goBack();
    case 'focus':
      return page.focus();
    // answer() deals with remove before it calls this function, so from there this case isn't
    // reached.
    case 'remove':
      return page.close();
  }
}
