/*
 * Draws two still pictures of the Fansly workspace from made-up data, for use as example screens.
 * The real chat tools, scripts panel and purchase panel are rendered, but they are fed with local
 * stores and callbacks that do nothing, so no desk or embedded page is needed. One stage has
 * working tool buttons and search, while the other shows just the purchases beside empty bubbles.
 * Both share the fan, chat and history constants, which keeps the name in the chat and in the
 * panel the same.
 */
import { useState, type ReactNode } from 'react';
import { createStore } from 'zustand/vanilla';
import type { ScriptRow } from '../../../shared/scripts.ts';
import { previewCreators } from '../../shell/preview/team.ts';
import { useTexts } from '../../shell/texts/texts.tsx';
import { IconMoodSmile, IconPhoto } from '../../shell/ui/icons.ts';
import { Initial } from '../../shell/ui/initial.tsx';
import { ChatTools, type ChatTool } from '../chat-tools/chat-tools.tsx';
import type { Emojis } from '../chat-tools/emojis.ts';
import { FanCommercePanel } from '../history/fan-commerce-panel.tsx';
import type { FanCommerce, FanContextState } from '../history/fan-history.ts';
import { FanslyRailLogo } from '../pages/fansly-mark.tsx';
import { ChatScriptsPanel } from '../scripts/chat-scripts-panel.tsx';
import styles from './chat-stage.module.css';
import { previewFan, previewFanCommerce } from './fan-commerce.ts';
import { previewScripts } from './scripts.ts';

const { displayName, handle, avatarUrl } = previewFan;
/**
 * The key joins creator and fan, and the history below reuses it, so that both describe the same
 * chat.
 */
const chat = {
  creatorId: 1,
  groupId: '1',
  key: '1:max',
  fan: { accountId: '', handle, name: displayName, avatarUrl },
};
/**
 * Starts out as 'ready', so there is no loading to wait for. The cast through unknown switches off
 * type checking here: a change to FanCommerce won't be reported for the preview data and has to be
 * carried over by hand.
 */
const history: FanContextState = {
  key: chat.key,
  status: 'ready',
  data: { ...previewFanCommerce, fan: { ...previewFan, creatorId: 1 } } as unknown as FanCommerce,
  error: '',
};
/**
 * A plain store stands where the live one would be, filled with recent emojis so that the first
 * category isn't empty.
 */
const emojis: Emojis = {
  state: createStore(() => ({
    recent: ['🥰', '❤️', '😘', '✨', '😈', '🔥', '💙', '😉', '💋', '😍', '☺️', '🎁'],
    category: 'Recent',
    search: '',
  })),
  // There is no composer to write to, so picking an emoji has no effect.
  insertEmojiIntoComposer: async () => {},
};

/** A picture of the Fansly workspace, with the live tools of a chat. */
export function ChatToolsPreviewStage() {
  const { say, t } = useTexts();
  const [open, setOpen] = useState<ChatTool | null>(null);
  const [query, setQuery] = useState('');
  // The initialiser runs once per mount, which keeps the same store across renders. The texts are
  // therefore fixed in the language of the first render, unlike those that call say in the markup
  // below.
  const [scripts] = useState(() => ({
    state: createStore(() => ({
      value: previewScripts({ say }) as unknown as ScriptRow[],
      status: 'ready' as const,
    })),
    reload: async () => {},
  }));
  // Picking a script and asking for more both end here, as there is nowhere to insert the text or
  // to navigate to.
  const close = () => setOpen(null);
  // The tools get a composer position worked out from the window: at a height of 900 its top is
  // 844. It is read while rendering, so a resize alone doesn't move it.
  return (
    <div className={styles.stage}>
      <aside className={styles.creators} aria-label={t('creators')}>
        <p>{t('search')}</p>
        {previewCreators.slice(0, 2).map(({ id, display_name }, index) => (
          <div key={id}>
            <Initial text={display_name} />
            <span>
              <b>{display_name}</b>
              <small>{index === 0 ? say('Session open', 'Session öppen') : say('Ready', 'Redo')}</small>
            </span>
          </div>
        ))}
      </aside>
      <div className={styles.page}>
        <Chat title={handle}>
          <p>{say('Do you have something new for me?', 'Har du något nytt till mig?')}</p>
          <p data-own>{say('I saved something special ✨', 'Jag sparade något speciellt ✨')}</p>
          <p>{say('Show me 👀', 'Visa mig 👀')}</p>
        </Chat>
        <ChatTools
          offers={{ scripts: true, emojis: true }}
          composer={{ top: window.innerHeight - 56, viewportHeight: window.innerHeight }}
          open={open}
          onOpen={setOpen}
          emojis={emojis}
          scriptsPanel={
            <ChatScriptsPanel
              scripts={scripts}
              query={query}
              setQuery={setQuery}
              onPick={close}
              onMore={close}
            />
          }
        />
      </div>
      <History />
    </div>
  );
}

/** What a fan has bought, beside a chat without words. */
export const PaidMediaStage = () => (
  <div className={styles.stage}>
    <div className={styles.page} aria-hidden="true">
      <Chat>
        <p />
        <p data-own />
        <p />
      </Chat>
    </div>
    <History />
  </div>
);

/**
 * Stays expanded, because the toggle does nothing.
 */
const History = () => (
  <FanCommercePanel chat={chat} history={history} collapsed={false} onToggle={() => {}} />
);

/**
 * Frames the given bubbles with a head and a composer that are mere drawings. Without a title the
 * head shows only the logo and name, but the composer names the fan in either case.
 */
function Chat({ title, children }: { title?: string; children: ReactNode }) {
  const { say } = useTexts();
  return (
    <>
      <header className={styles.head}>
        <FanslyRailLogo size={22} />
        <b>fansly</b>
        {title}
      </header>
      <div className={styles.bubbles}>{children}</div>
      <footer className={styles.composer}>
        <IconPhoto size={18} aria-hidden="true" />
        <span>
          {say('Message', 'Meddelande till')} {handle}
        </span>
        <IconMoodSmile size={18} aria-hidden="true" />
      </footer>
    </>
  );
}
