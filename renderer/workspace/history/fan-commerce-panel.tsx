/*
 * Draws the side panel beside an open chat: who the fan is, and below that a purchase summary, an
 * error or a loading notice. Chat and history come in separately, so the panel first checks that
 * both mean the same fan and treats a history of another chat as still loading. When collapsed it
 * keeps the picture and the toggle and drops the rest. The caller holds the collapsed state; the
 * toggle just reports the click.
 */
import { useTexts } from '../../shell/texts/texts.tsx';
import { IconLayoutSidebarRightCollapse, IconLayoutSidebarRightExpand } from '../../shell/ui/icons.ts';
import { Initial } from '../../shell/ui/initial.tsx';
import { matchesFanContext } from '../pages/open-chat.ts';
import type { OpenChat } from '../scripts/chat-scripts.ts';
import { CommerceSummary } from './commerce-summary.tsx';
import styles from './fan-commerce-panel.module.css';
import type { FanContextState } from './fan-history.ts';
import { sanitizeMediaUrl } from './purchased-videos.ts';

interface FanCommercePanelProps {
  chat: OpenChat;
  history: FanContextState;
  collapsed: boolean;
  onToggle: () => void;
}

/** What the fan of the open chat has paid the creator. It never shows one fan's purchases beside another's chat. */
export function FanCommercePanel({ chat, history, collapsed, onToggle }: FanCommercePanelProps) {
  const { say } = useTexts();
  const { creatorId, fan, key } = chat;
  // An idle history has the empty key, which would equal the empty key of a chat, so equality
  // alone is not enough.
  const isTheirs = history.key === key && key !== '';
  // The key tells for which chat was loaded; this compares the data itself with the chat's
  // creator, account and handle. Data that fails either test is not shown.
  const belongs = matchesFanContext(history.data, {
    creatorId,
    platformFanId: fan.accountId,
    handle: fan.handle,
  });
  const commerce = isTheirs && belongs ? history.data : null;
  // Under another chat's key even 'ready' or 'error' says nothing of this fan.
  const status = isTheirs ? history.status : 'loading';

  const known = commerce?.fan;
  // The page often knows only the handle at first, and Fansly's answer repeats what it was asked with.
  const names = [known?.displayName, fan.name, known?.handle, fan.handle].filter(Boolean);
  const name =
    names.find((each) => !each?.startsWith('@')) ??
    names[0] ??
    say('Visible Fansly chat', 'Öppen Fansly-chatt');
  // An empty address falls through to the page's own, and one that the sanitizer refuses comes
  // back empty, which brings up the initial instead.
  const avatar = sanitizeMediaUrl(known?.avatarUrl || fan.avatarUrl);
  // A 'ready' history whose data failed the match leaves `commerce` null and so ends at the
  // loading notice.
  return (
    <aside
      className={styles.panel}
      data-collapsed={collapsed}
      aria-label={say('Customer history', 'Kundhistorik')}
    >
      <header className={styles.head}>
        {avatar ? (
          <img src={avatar} alt="" referrerPolicy="no-referrer" />
        ) : (
          <Initial text={name} size={34} />
        )}
        {!collapsed && (
          <div className={styles.who}>
            <b title={name}>{name}</b>
            <small>
              {known?.handle || fan.handle || say('Verifying Fansly account', 'Verifierar Fansly-konto')}
            </small>
          </div>
        )}
        <Toggle collapsed={collapsed} onToggle={onToggle} />
      </header>
      {!collapsed && (
        <div className={styles.body}>
          {status === 'ready' && commerce ? (
            <CommerceSummary commerce={commerce} />
          ) : status === 'error' ? (
            <div className={styles.notice} role="alert">
              <b>{say('Customer data unavailable', 'Kunddata kunde inte hämtas')}</b>
              <p>
                {history.error || say('Dovra will retry automatically.', 'Dovra försöker igen automatiskt.')}
              </p>
            </div>
          ) : (
            <Loading verifying={status === 'verifying'} />
          )}
        </div>
      )}
    </aside>
  );
}

/** The panel while no chat is open. */
export function NoChatPanel({ collapsed, onToggle }: Pick<FanCommercePanelProps, 'collapsed' | 'onToggle'>) {
  const { say } = useTexts();
  return (
    <aside
      className={styles.panel}
      data-collapsed={collapsed}
      aria-label={say('Customer history', 'Kundhistorik')}
    >
      <header className={styles.head}>
        {!collapsed && <b className={styles.who}>{say('Customer history', 'Kundhistorik')}</b>}
        <Toggle collapsed={collapsed} onToggle={onToggle} />
      </header>
      {!collapsed && (
        <p className={styles.notice}>
          {say(
            'Open a chat to see what its fan has paid.',
            'Öppna en chatt för att se vad kunden har betalat.',
          )}
        </p>
      )}
    </aside>
  );
}

/**
 * Label and title name what a click will do, while `aria-expanded` tells how the panel stands now.
 */
function Toggle({ collapsed, onToggle }: Pick<FanCommercePanelProps, 'collapsed' | 'onToggle'>) {
  const { say } = useTexts();
  const show = say('Show customer history', 'Visa kundhistorik');
  return (
    <button
      type="button"
      className={styles.toggle}
      aria-expanded={!collapsed}
      aria-label={collapsed ? show : say('Collapse customer history', 'Minimera kundhistorik')}
      title={collapsed ? show : say('Collapse', 'Minimera')}
      onClick={onToggle}
    >
      {collapsed ? (
        <IconLayoutSidebarRightExpand size={17} aria-hidden="true" />
      ) : (
        <IconLayoutSidebarRightCollapse size={17} aria-hidden="true" />
      )}
    </button>
  );
}

/**
 * Any wait but 'verifying' reads as loading the purchases, also that for a history which still has
 * another chat's key.
 */
function Loading({ verifying }: { verifying: boolean }) {
  const { say } = useTexts();
  return (
    <div className={styles.notice} role="status" aria-label={say('Loading customer data', 'Hämtar kunddata')}>
      <span className={styles.dots} aria-hidden="true">
        <i />
        <i />
        <i />
      </span>
      <p>
        {verifying
          ? say('Verifying exact Fansly account…', 'Verifierar exakt Fansly-konto…')
          : say('Loading purchase history…', 'Hämtar köphistorik…')}
      </p>
    </div>
  );
}
