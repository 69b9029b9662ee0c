/** Creates the app's pages and their pop-ups, keeps them while they live, and passes their messages on. */
import { randomUUID } from 'node:crypto';
import type { Emitter } from '../events.ts';
import type { MessageChannels } from '../messages.ts';
import type {
  LinkDecision,
  PageKind,
  PageScript,
  PageSettings,
  PlatformEvents,
  Sender,
} from '../platform.ts';
import type { HostEvent } from './client/host-protocol.ts';
import type { Scope } from './client/link-protocol.ts';
import type { Connection } from './connection.ts';
import type { Frame, Frames } from './frames.ts';
import editRequests from './client/edit-requests.ts?script';
import pageWatch from './client/page-watch.ts?script';
import { ChromiumPage } from './page.ts';
import type { ChromiumPartition } from './partition.ts';

/**
 * Pop-ups are left out of `kind` because they are never requested here: they begin with a
 * `new-window` event and get their page in `#openWindow`.
 */
export interface PageRequest extends PageSettings {
  kind: Exclude<PageKind, 'popup'>;
  partition: ChromiumPartition | null;
  width: number;
  height: number;
  withoutMedia?: boolean;
  id?: string;
  /** Scripts of the platform's own, ahead of the shell's. */
  inner?: PageScript[];
  /** What the page says to the platform itself, or to the page that embeds it. */
  hear?(page: ChromiumPage, message: InnerMessage): unknown;
}

/**
 * Messages of the `shell` scope go to the message channels instead. The sender comes without its
 * page, which `hear` gets as its first argument.
 */
export interface InnerMessage {
  scope: Exclude<Scope, 'shell'>;
  channel: string;
  payload: unknown;
  sender: Omit<Sender, 'page'>;
}

/** The session of the app page, which no session of the shell's can be named like. */
const APP_SESSION = 'app.window';

/** A script of another site's can't fill the screen with windows and tabs: each takes a press of the user's. */
const mayOpen = async (page: ChromiumPage) => page.kind === 'window' || page.takePress();

type NewWindow = Extract<HostEvent, { type: 'new-window' }>;

/**
 * A page enters the set in `#add` and leaves it by its own `closed` event. Pages carry the id of
 * their frame, which is how events of the host document find them.
 */
export class Pages {
  readonly #pages = new Set<ChromiumPage>();

  constructor(
    private readonly events: Emitter<PlatformEvents>,
    private readonly messages: MessageChannels,
    private readonly openLink: (url: string) => void,
  ) {}

  /** Follows the pages of a host document. */
  follow(frames: Frames, { browser }: Connection) {
    const { host } = frames;
    browser.on('Target.targetDestroyed', ({ targetId }) => this.#byTarget(targetId)?.ended());
    host.on('load-failed', ({ frame, url, code, description }) => {
      this.find(frame)?.emit('load-failed', { url, code, description });
    });
    host.on('popup-closed', ({ popup }) => this.find(popup)?.ended());
    // One after the other: a new pop-up is known by being the only one that is not known yet.
    let opening = Promise.resolve();
    host.on('new-window', (request) => {
      // Decided at once: what one page is refused without end holds up nobody else.
      const decided = this.#decide(request);
      // The `catch` belongs to each link of the chain, so a pop-up that fails is only logged and
      // the next one still gets its turn.
      opening = opening
        .then(async () => this.#openWindow(request, await decided, frames))
        .catch((error: Error) => console.warn(`[dovra] A pop-up could not be opened: ${error.message}`));
    });
  }

  /**
   * A copy, so a page that closes while a caller walks the list doesn't change it underway.
   */
  all(): ChromiumPage[] {
    return [...this.#pages];
  }

  find(id: string): ChromiumPage | undefined {
    return this.all().find((page) => page.id === id);
  }

  endAll() {
    for (const page of this.all()) page.ended();
  }

  async open(frames: Frames, request: PageRequest): Promise<ChromiumPage> {
    const { kind, partition, width, height, id } = request;
    const frame = await frames.open({
      kind: kind === 'window' ? 'app' : kind,
      partition: partition?.folder ?? APP_SESSION,
      width,
      height,
      ...(id && { id }),
    });
    try {
      return await this.#add(frame, frames, request);
    } catch (error) {
      // Without this the frame would stay in the host document with no page to own it.
      await frame.remove();
      throw error;
    }
  }

  /**
   * Shared by `open` and `#openWindow`. If the start fails it ends the page but leaves the frame
   * to the caller, who alone knows how to get rid of it.
   */
  async #add(
    frame: Omit<Frame, 'remove'>,
    { host }: Frames,
    request: Omit<PageRequest, 'kind'> & { kind: PageKind },
  ): Promise<ChromiumPage> {
    const { kind, partition, width, height, guard, script, withoutMedia, inner = [], hear } = request;
    const scripts = [
      { source: editRequests, scope: 'platform' as const },
      ...(kind === 'window' ? [] : [{ source: pageWatch, scope: 'platform' as const }]),
      ...inner.map((own) => ({ ...own, scope: 'platform' as const })),
      ...(script ? [{ ...script, scope: 'shell' as const }] : []),
    ];
    // May name `page` before its declaration, as it runs only when a message arrives. Being async,
    // it turns an error thrown by `hear` into a rejection; without a `hear`, the message is
    // dropped and a request is answered with `undefined`.
    const inward = async (
      scope: InnerMessage['scope'],
      channel: string,
      payload: unknown,
      sender: InnerMessage['sender'],
    ) => hear?.(page, { scope, channel, payload, sender });
    const page: ChromiumPage = new ChromiumPage({
      ...frame,
      kind,
      partition,
      guard,
      withoutMedia,
      scripts,
      host,
      viewport: kind === 'hidden' ? { width, height } : null,
      openLink: (url) => void mayOpen(page).then((may) => may && this.openLink(url)),
      messages: {
        message: (scope, channel, payload, sender) => {
          // The order of the branches matters. `edit-menu` is taken for pages of every kind; other
          // platform messages go to the page itself, except those of a window's page, which reach
          // `hear` like the remaining scopes.
          if (scope === 'shell') this.messages.deliver(channel, payload, { ...sender, page });
          else if (scope === 'platform' && channel === 'edit-menu') void page.offerEditing(payload);
          else if (scope === 'platform' && kind !== 'window') page.noticed(channel, payload);
          else
            inward(scope, channel, payload, sender).catch((error: Error) => {
              console.warn(`[dovra] A page's message on "${channel}" was refused: ${error.message}`);
            });
        },
        // Unlike a message, a failed request isn't logged here: the rejection goes back to whoever
        // asked.
        request: async (scope, channel, payload, sender) => {
          if (scope === 'shell') return this.messages.request(channel, payload, { ...sender, page });
          return inward(scope, channel, payload, sender);
        },
      },
    });
    // Known and announced before it starts, so events that arrive meanwhile find the page, and
    // listeners to `page-created` can attach in time.
    this.#pages.add(page);
    page.on('closed', () => this.#pages.delete(page));
    this.events.emit('page-created', { page });
    try {
      await page.start();
    } catch (error) {
      page.ended();
      throw error;
    }
    return page;
  }

  async #decide({ frame, url }: NewWindow): Promise<LinkDecision> {
    const opener = this.find(frame);
    const wanted = opener && URL.canParse(url) ? opener.guard.open(url) : 'refuse';
    // The press is asked for last, so an address that the guard refuses doesn't use one up.
    return opener && wanted !== 'refuse' && (await mayOpen(opener)) ? wanted : 'refuse';
  }

  async #openWindow({ frame, request, url }: NewWindow, decision: LinkDecision, frames: Frames) {
    const opener = this.find(frame);
    const id = randomUUID();
    // The host gets an answer in every case: the new id for `allow`, null for both `refuse` and
    // `browser`. The latter then opens the link outside and makes no page.
    const opened = await frames.host.call('answerNewWindow', request, decision === 'allow' ? id : null);
    if (decision === 'browser') this.openLink(url);
    if (!opened || !opener) return;

    const guard = opener.guard.popups ?? opener.guard;
    try {
      const target = await frames.openedBy(opener.targetId, (target) => Boolean(this.#byTarget(target)));
      const { partition } = opener;
      // The sizes are placeholders: `#add` uses them only for the viewport of hidden pages.
      const popup = await this.#add({ id, ...target }, frames, {
        kind: 'popup',
        partition,
        guard,
        width: 0,
        height: 0,
      });
      popup.on('titled', ({ title }) => frames.host.tell('setPopupTitle', id, title));
      // A title that came before the listener would otherwise be missed; until there is one, the
      // address is shown.
      frames.host.tell('setPopupTitle', id, popup.title || url);
      // It had set off before its guard was in place, and may be sent on to elsewhere.
      const hold = () => {
        // The address asked for has already passed `guard.open`, so only a different one is
        // checked. A pop-up for `/later` that ends up on a refused site is closed, while a blank
        // one is left alone, not being http.
        const strayed =
          popup.url !== url && /^https?:/.test(popup.url) && guard.navigate(popup.url) !== 'allow';
        if (strayed) void popup.close();
      };
      popup.on('navigated', hold);
      // Checked once by hand as well, for a redirect that happened before the listener was added.
      hold();
    } catch (error) {
      // The host has already opened the pop-up by now, so it is told to close it; the error goes
      // on to the queue's warning.
      frames.host.tell('closePopup', id);
      throw error;
    }
  }

  #byTarget(targetId: string) {
    return this.all().find((page) => page.targetId === targetId);
  }
}
