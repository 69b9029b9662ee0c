/** What an injected script and the platform say to each other. */
import type { PageHost } from '../../../../shared/page-host.ts';

/** Whom a message is for: the shell, the platform itself, or the app page that embeds the sender. */
export type Scope = 'shell' | 'platform' | 'embedder';

export type LinkMessage =
  | { kind: 'hello' }
  | { kind: 'message'; scope: Scope; channel: string; payload?: unknown }
  | { kind: 'request'; scope: Scope; channel: string; payload?: unknown; request: number };

export type LinkAnswer = { value: unknown } | { error: string };

/** The functions of a page's link that the platform calls. */
export interface PageLink {
  deliver(scope: Scope, channel: string, payload: unknown): void;
  settle(request: number, answer: LinkAnswer): void;
}

export interface LinkNames {
  /** The function through which the page's world reaches the platform. */
  binding: string;
  /** The variable in which it leaves its own end for the platform. */
  receiver: string;
}

export interface PageLinkFactory {
  connect(names: LinkNames): { open(scope: Scope, data: unknown): PageHost };
}
