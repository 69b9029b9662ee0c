/**
 * The document that holds everything: the app page on top, the embedded pages under the holes of the app page, and the
 * hidden pages under all of them. It has no mind of its own; the platform tells it what to do.
 */
import './browser-keys.ts';
import {
  createControlledFrame,
  type ControlledFrame,
  type DialogEvent,
  type LoadAbortEvent,
  type NewWindowEvent,
  type PermissionRequestEvent,
} from './controlled-frame.ts';
import { showEditMenu } from './edit-menu.ts';
import { ask } from './host-dialogs.ts';
import {
  LAYOUT_PORT,
  type FrameOptions,
  type HostDocument,
  type HostEvent,
  type Layout,
  type LayoutNews,
} from './host-protocol.ts';
import { answerQuestion, mayAskAgain } from './page-questions.ts';
import { keepKeyboardWithPages } from './keyboard.ts';
import { moveByTitleBar } from './title-bar.ts';
import { entitle, furnish, paint } from './window-look.ts';

declare const dovraHostEvent: (text: string) => void;
declare global {
  var dovraHost: HostDocument;
}

const frames = new Map<string, ControlledFrame>();
const popups = new Map<string, { window: Window; frame: ControlledFrame }>();
const newWindows = new Map<string, { event: NewWindowEvent; opener: ControlledFrame }>();
/** Where the app page wants its pages. It may name one that is only about to be created. */
let layout: Layout = { pages: [], holes: [] };
const tell = (event: HostEvent) => dovraHostEvent(JSON.stringify(event));

const stage = furnish(document);
keepKeyboardWithPages(document, () => appFrame());

let browserKeys = '';

globalThis.dovraHost = {
  keepBrowserOut: (script) => void (browserKeys = script),

  createFrame({ id, kind, partition, width, height }: FrameOptions) {
    const frame = createControlledFrame(document);
    frame.className = kind;
    frame.partition = partition;
    if (kind === 'app') frame.setAttribute('allowtransparency', '');
    else Object.assign(frame.style, { width: `${width}px`, height: `${height}px` });
    watch(id, frame, kind !== 'hidden');
    // Blank until its scripts are in place. The fragment tells the platform which page is which.
    frame.src = `about:blank#${id}`;
    frames.set(id, frame);
    stage.append(frame);
    arrange();
  },

  removeFrame(id) {
    const frame = frames.get(id);
    const hadKeyboard = frame !== undefined && frame === document.activeElement;
    frame?.remove();
    frames.delete(id);
    if (hadKeyboard) appFrame()?.focus();
  },

  focusFrame(id) {
    const frame = find(id);
    // A click may give the keyboard to a page without the document noticing, which then takes this for done.
    if (frame === document.activeElement) frame?.blur();
    frame?.focus();
  },
  reload(id) {
    const frame = find(id);
    if (!frame) return;
    mayAskAgain(frame);
    frame.reload();
  },
  goBack: (id) => void find(id)?.back(),

  connectLayout(origin) {
    const app = appFrame();
    const { port1, port2 } = new MessageChannel();
    port1.onmessage = ({ data }: MessageEvent<Layout | 'blurred'>) => {
      if (data !== 'blurred') {
        const wasSeen = layout.holes.length > 0;
        layout = data;
        arrange();
        // Who sees a sign-in would else type the password into the chat beneath it.
        if (wasSeen && !layout.holes.length) takeKeyboard();
        return;
      }
      const focused = [...frames].find(([, frame]) => frame === document.activeElement)?.[0];
      if (focused) port1.postMessage({ focused } satisfies LayoutNews);
    };
    app?.contentWindow?.postMessage(LAYOUT_PORT, origin, [port2]);
  },

  async answerNewWindow(request, popup) {
    const asked = newWindows.get(request);
    newWindows.delete(request);
    if (!asked) return false;
    const opened = popup && open('/popup', '_blank', 'popup,width=1100,height=800');
    if (!opened) {
      asked.event.window.discard();
      return false;
    }
    await new Promise((resolve) => opened.addEventListener('load', resolve, { once: true }));
    const place = furnish(opened.document);
    paint(opened.document, document.documentElement.style.background);
    const frame = createControlledFrame(opened.document);
    frame.className = 'popup';
    frame.partition = asked.opener.partition;
    watch(popup, frame, true);
    frame.addEventListener('close', () => opened.close());
    place.append(frame);
    keepKeyboardWithPages(opened.document, () => frame);
    asked.event.window.attach(frame);
    popups.set(popup, { window: opened, frame });
    opened.addEventListener('pagehide', () => {
      popups.delete(popup);
      tell({ type: 'popup-closed', popup });
    });
    return true;
  },

  setPopupTitle(popup, title) {
    const opened = popups.get(popup);
    if (opened) entitle(opened.window.document, title);
  },

  closePopup: (popup) => popups.get(popup)?.window.close(),

  setLook({ title, backgroundColor }) {
    entitle(document, title);
    paint(document, backgroundColor);
  },

  ownTitleBar() {
    const bar = document.querySelector('header');
    if (bar) moveByTitleBar(bar, () => tell({ type: 'toggle-maximized' }));
  },

  async showEditMenu(id, request) {
    const frame = find(id);
    return frame ? showEditMenu(frame, request) : null;
  },

  async showMessageBox(box) {
    return (await ask(document, box)).button;
  },

  workArea() {
    const { availLeft, availTop, availWidth, availHeight } = screen as Screen &
      Record<'availLeft' | 'availTop', number>;
    return { left: availLeft, top: availTop, width: availWidth, height: availHeight };
  },
};

const appFrame = () => document.querySelector<ControlledFrame>('controlledframe.app');

/** The browser keeps a zoom for each site and session. Here the window has one, which every page in it follows. */
async function followZoom(frame: ControlledFrame): Promise<void> {
  const zoom = await appFrame()?.getZoom();
  if (zoom && Math.abs((await frame.getZoom()) - zoom) > 0.01) await frame.setZoom(zoom);
}
const zoomedFrames = () => [...document.querySelectorAll<ControlledFrame>('controlledframe.embedded')];

/** No embedded page can be seen any more, so none gets what the user types. */
function takeKeyboard() {
  if (!document.hidden && document.activeElement?.matches('controlledframe.embedded')) appFrame()?.focus();
}

const find = (id: string) => frames.get(id) ?? popups.get(id)?.frame;

function arrange() {
  for (const { id, box, visible } of layout.pages) {
    const frame = frames.get(id);
    if (!frame) continue;
    frame.classList.toggle('shown', visible);
    // An element without a size, such as one in a hidden view, leaves its page as large as it was.
    if (box.right === box.left || box.bottom === box.top) continue;
    Object.assign(frame.style, {
      left: `${box.left}px`,
      top: `${box.top}px`,
      width: `${box.right - box.left}px`,
      height: `${box.bottom - box.top}px`,
    });
  }
  // Clipping takes the picture and the clicks away together, so they can't disagree.
  const cuts = layout.holes.map(
    ({ left, top, right, bottom }) => `M${left} ${top}H${right}V${bottom}H${left}Z`,
  );
  const app = appFrame();
  const path = `path(evenodd, "M0 0H99999V99999H0Z ${cuts.join(' ')}")`;
  if (app) app.style.clipPath = cuts.length ? path : 'none';
}

/** Decides or passes on what a page may not do by itself. Everything else is refused, as the frame does by default. */
function watch(id: string, frame: ControlledFrame, seen: boolean) {
  // Frames of other sites have a process of their own, which the platform's scripts don't reach.
  void frame.addContentScripts([
    {
      name: 'browser-keys',
      js: { code: browserKeys },
      urlPatterns: ['http://*/*', 'https://*/*'],
      allFrames: true,
      runAt: 'document-start',
    },
  ]);
  const on = <Type extends Event>(type: string, listener: (event: Type) => void) =>
    frame.addEventListener(type, listener as (event: Event) => void);

  on<PermissionRequestEvent>('permissionrequest', (event) => {
    if (event.permission === 'download') event.request.allow();
  });
  on<LoadAbortEvent>('loadabort', ({ isTopLevel, url, code, reason }) => {
    if (isTopLevel) tell({ type: 'load-failed', frame: id, url, code, description: reason });
  });
  // A page that has gone meanwhile needs no zoom any more.
  if (seen) on('loadcommit', () => void followZoom(frame).catch(() => undefined));
  on<NewWindowEvent>('newwindow', (event) => {
    event.preventDefault();
    const request = crypto.randomUUID();
    newWindows.set(request, { event, opener: frame });
    tell({ type: 'new-window', frame: id, request, url: event.targetUrl });
  });
  on<DialogEvent>('dialog', (event) => {
    if (seen) answerQuestion(frame, event);
  });
}

addEventListener('resize', () => {
  tell({ type: 'resized' });
  for (const frame of zoomedFrames()) void followZoom(frame).catch(() => undefined);
});
// Closing or reloading the window would take every page along, so the platform is asked (see ../window.ts).
addEventListener('beforeunload', (event) => event.preventDefault());

void (async () => {
  const detector = new (globalThis as unknown as { IdleDetector: new () => ScreenWatch }).IdleDetector();
  detector.addEventListener('change', () => {
    if (detector.screenState === 'locked') tell({ type: 'screen-lock' });
  });
  await detector.start();
})().catch((error: Error) => console.info(`The screen's lock can't be seen: ${error.message}`));

interface ScreenWatch extends EventTarget {
  readonly screenState: 'locked' | 'unlocked' | null;
  start(): Promise<void>;
}
