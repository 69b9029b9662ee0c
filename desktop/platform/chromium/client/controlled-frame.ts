/** `<controlledframe>`: a top-level page within the host document, with a session of its own. */
export interface ControlledFrame extends HTMLElement {
  /**
   * Has to be set before `src`, since the session can't be changed once the frame has begun to
   * load.
   */
  partition: string;
  src: string;
  readonly contentWindow: Window | null;
  addContentScripts(scripts: readonly ContentScript[]): Promise<void>;
  back(): Promise<void>;
  reload(): void;
  getZoom(): Promise<number>;
  setZoom(factor: number): Promise<void>;
}

interface ContentScript {
  name: string;
  js: { code: string };
  urlPatterns: readonly string[];
  allFrames: boolean;
  runAt: 'document-start';
}

/**
 * The window waits until it is attached to a frame or discarded, which may happen well after the
 * event if the listener calls `preventDefault`.
 */
export interface NewWindowEvent extends Event {
  targetUrl: string;
  window: { attach(frame: ControlledFrame): void; discard(): void };
}

export interface PermissionRequestEvent extends Event {
  permission: string;
  request: { allow(): void; deny(): void };
}

export interface DialogEvent extends Event {
  messageType: 'alert' | 'confirm' | 'prompt';
  messageText: string;
  dialog: { ok(text?: string): void; cancel(): void };
}

export interface LoadAbortEvent extends Event {
  url: string;
  isTopLevel: boolean;
  code: number;
  reason: string;
}

/**
 * The cast is needed because the DOM typings don't know this tag. A frame for a pop-up is created
 * with the pop-up's own document as `owner`.
 */
export const createControlledFrame = (owner: Document) =>
  owner.createElement('controlledframe') as ControlledFrame;
