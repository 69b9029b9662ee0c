import { useLayoutEffect, useRef, type ReactNode, type RefObject } from 'react';
import { useTexts } from '../../shell/texts/texts.tsx';
import { IconFileText } from '../../shell/ui/icons.ts';
import styles from './chat-tools.module.css';
import { EmojiPicker } from './emoji-picker.tsx';
import type { Emojis } from './emojis.ts';

/** How far they reach above the message field. */
export const CHAT_TOOLS_HEIGHT = 48;

export type ChatTool = 'scripts' | 'emojis';

interface ChatToolsProps {
  offers: Record<ChatTool, boolean>;
  /** Where the page's message field is, as far as it is known. */
  composer: { top?: number; viewportHeight?: number };
  open: ChatTool | null;
  onOpen: (tool: ChatTool | null) => void;
  emojis: Emojis;
  scriptsPanel: ReactNode;
}

/** What floats beside the message field of an open chat. */
export function ChatTools({ offers, composer, open, onOpen, emojis, scriptsPanel }: ChatToolsProps) {
  const { t, say } = useTexts();
  const tools = useRef<HTMLDivElement>(null);
  if (!offers.scripts && !offers.emojis) return null;
  const toggle = (tool: ChatTool) => onOpen(open === tool ? null : tool);
  return (
    <div
      ref={tools}
      className={styles.tools}
      style={{ bottom: chatToolsBottom(composer) }}
      onKeyDown={({ key }) => key === 'Escape' && onOpen(null)}
    >
      {offers.scripts && (
        <button
          type="button"
          title={t('scripts')}
          aria-expanded={open === 'scripts'}
          onClick={() => toggle('scripts')}
        >
          <IconFileText size={15} aria-hidden="true" />
          {t('scripts')}
        </button>
      )}
      {offers.emojis && (
        <button
          type="button"
          title={t('emojis')}
          aria-label={say('Open emoji picker', 'Öppna emojiväljaren')}
          aria-expanded={open === 'emojis'}
          onClick={() => toggle('emojis')}
        >
          ☺
        </button>
      )}
      {open && offers[open] && (
        <Panel key={open} tools={tools}>
          {open === 'scripts' ? scriptsPanel : <EmojiPicker emojis={emojis} />}
        </Panel>
      )}
    </div>
  );
}

/** When it closes, the keyboard goes back from it to the button that opened it, and from there to the next dialog. */
function Panel({ tools, children }: { tools: RefObject<HTMLElement | null>; children: ReactNode }) {
  useLayoutEffect(() => {
    const { current } = tools;
    const opener = current?.querySelector<HTMLElement>('[aria-expanded="true"]');
    return () => {
      const { activeElement } = document;
      const isOnButton = activeElement?.parentElement === current;
      if (current?.contains(activeElement) && !isOnButton) opener?.focus();
    };
  }, [tools]);
  return children;
}

/**
 * Just above the message field, and always within the page. Measured from below, where the field stays when the window
 * or its zoom changes: the page tells of its new place a moment later.
 */
const chatToolsBottom = ({ top = Infinity, viewportHeight = 720 }: ChatToolsProps['composer']): string =>
  `min(${Math.max(64, viewportHeight - top + 12)}px, 100% - ${CHAT_TOOLS_HEIGHT}px)`;
