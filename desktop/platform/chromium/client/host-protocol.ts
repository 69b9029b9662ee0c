/** What the host document and the platform say to each other, and how the app page tells it where pages lie. */
import type { MessageBox } from '../../platform.ts';
import type { Box } from './rectangles.ts';

export type FrameKind = 'app' | 'embedded' | 'hidden';

export interface FrameOptions {
  id: string;
  kind: FrameKind;
  partition: string;
  width: number;
  height: number;
}

export type EditCommand = 'cut' | 'copy' | 'paste';

/** Where in a page, as shares of its width and height, a menu with these commands is wanted. */
export interface EditRequest {
  x: number;
  y: number;
  commands: EditCommand[];
}

/** The functions of the host document that the platform calls. */
export interface HostDocument {
  /** Gives the script that keeps the browser's own shortcuts and menus out of every page. */
  keepBrowserOut(script: string): void;
  createFrame(options: FrameOptions): void;
  removeFrame(id: string): void;
  focusFrame(id: string): void;
  reload(id: string): void;
  goBack(id: string): void;
  /** Gives the app page the port over which it tells its layout. */
  connectLayout(origin: string): void;
  /** Answers a `new-window` event: opens it as the pop-up `popup`, or refuses it. */
  answerNewWindow(request: string, popup: string | null): Promise<boolean>;
  setPopupTitle(popup: string, title: string): void;
  closePopup(popup: string): void;
  setLook(look: { title: string; backgroundColor: string }): void;
  /** The title bar moves the window itself, where windows may choose their place. */
  ownTitleBar(): void;
  showMessageBox(box: MessageBox): Promise<number>;
  /** Null when the user chose nothing. */
  showEditMenu(id: string, request: EditRequest): Promise<EditCommand | null>;
  workArea(): { left: number; top: number; width: number; height: number };
}

export type HostEvent =
  | { type: 'load-failed'; frame: string; url: string; code: number; description: string }
  | { type: 'new-window'; frame: string; request: string; url: string }
  | { type: 'popup-closed'; popup: string }
  | { type: 'resized' }
  | { type: 'toggle-maximized' }
  | { type: 'screen-lock' };

/** Where the app page wants its embedded pages, in pixels of the app page. */
export interface Layout {
  pages: { id: string; box: Box; visible: boolean }[];
  /** Where the app page lets the pages below it show and take clicks. */
  holes: Box[];
}

/** What the host document tells the app page over the same port. */
export interface LayoutNews {
  /** The embedded page that has the keyboard now. */
  focused: string;
}

/** Carried by the message that brings the port. */
export const LAYOUT_PORT = 'dovra-layout-port';
