/*
 * Draws the state of the desktop updater and turns clicks into requests to the bridge, either as a
 * button with a popover or as a banner. The state runs one way: the panel reads it once through
 * useUpdateState and hands it down as props, together with the bridge. A click only sends a
 * request. The status, texts and progress bar change when the shell reports a new state, not when
 * the request settles, so a failure reaches the user only as a state too. Whether the popover is
 * open is the one thing kept here.
 */
import { Button, CloseButton, Popover, Progress } from '@mantine/core';
import '@mantine/core/styles/Progress.layer.css';
import { useState } from 'react';
import type { DesktopBridge, UpdateState } from '../../../shared/desktop-bridge.ts';
import { useTexts } from '../texts/texts.tsx';
import { IconDownload, IconRefresh, IconRotate } from '../ui/icons.ts';
import { useAppWindow } from '../window-context.tsx';
import styles from './update-panel.module.css';
import { controlLabel, explanation, noticeTexts } from './update-texts.ts';
import { useUpdateState } from './use-update-state.ts';

interface PanelProps {
  /** A banner that is there only while an update needs the user, in place of the control. */
  noticeOnly?: boolean;
}

/** The desktop updater in the window. It asks the shell for what the user wants and shows what the shell then says. */
export function DesktopUpdatePanel({ noticeOnly = false }: PanelProps) {
  const { bridge } = useAppWindow().environment;
  const state = useUpdateState(bridge);
  // Null means that there is no updater, and then neither form is drawn. The hook must stay above
  // this return, as React needs the same hooks in the same order at every render.
  if (!state) return null;
  return noticeOnly ? (
    <UpdateNotice state={state} bridge={bridge} />
  ) : (
    <UpdateControl state={state} bridge={bridge} />
  );
}

interface Shown {
  state: UpdateState;
  bridge: DesktopBridge;
}

// What becomes of a request is told by the states that follow it.
const ask = (request: (() => Promise<unknown>) | undefined) => void request?.().catch(() => undefined);

/**
 * The popover opens and closes through `open` alone. Clicks outside and Escape are switched off,
 * so it stays until the close button or the action of the `development` status calls the setter.
 */
function UpdateControl({ state, bridge }: Shown) {
  const { say } = useTexts();
  const [open, setOpen] = useState(false);
  const { status, currentVersion, availableVersion, error, percent } = state;
  // Opens the details and doesn't toggle: a second press leaves them open. From `idle`, one press
  // both opens them and sends a check. With `available`, `downloaded` or `error` no check is sent,
  // because the popover then holds the next step as a button of its own and the user decides
  // there.
  const press = () => {
    setOpen(true);
    if (!['available', 'downloaded', 'error'].includes(status)) ask(bridge.checkForUpdates);
  };
  return (
    <Popover
      opened={open}
      position="bottom-start"
      width={300}
      shadow="md"
      closeOnClickOutside={false}
      closeOnEscape={false}
    >
      <Popover.Target>
        <Button
          size="xs"
          variant="default"
          aria-expanded={open}
          leftSection={<StateIcon state={state} />}
          onClick={press}
        >
          {say(...controlLabel(state))}
        </Button>
      </Popover.Target>
      <Popover.Dropdown aria-label={say('Dovra updates', 'Dovra uppdateringar')} className={styles.details}>
        <header>
          <div>
            <small>DOVRA UPDATES</small>
            <h3>{say('Keep Dovra up to date', 'Håll appen uppdaterad')}</h3>
          </div>
          <CloseButton size="sm" aria-label={say('Close', 'Stäng')} onClick={() => setOpen(false)} />
        </header>
        <p>{say(...explanation(state))}</p>
        {status === 'downloading' && <Progress value={percent} aria-label={`${percent}%`} />}
        <p className={styles.version}>
          v{currentVersion || '-'}
          {availableVersion && ` -> v${availableVersion}`}
        </p>
        {error && <p className={styles.error}>{error}</p>}
        <UpdateAction state={state} bridge={bridge} onClose={() => setOpen(false)} />
      </Popover.Dropdown>
    </Popover>
  );
}

/**
 * Offers at most one next step for a status. The requests go through `ask`, which drops a
 * rejection, so the popover stays open and waits for the next state.
 */
function UpdateAction({ state: { status }, bridge, onClose }: Shown & { onClose: () => void }) {
  const { say } = useTexts();
  const button = (label: string, onClick: () => void) => (
    <Button size="xs" fullWidth onClick={onClick}>
      {label}
    </Button>
  );
  switch (status) {
    case 'available':
      return button(say('Download update', 'Ladda ner uppdatering'), () => ask(bridge.downloadUpdate));
    case 'downloaded':
      return button(say('Restart and install', 'Starta om och installera'), () => ask(bridge.installUpdate));
    // A failed update starts over with a check, like a state in which nothing has been found. The
    // status alone doesn't tell which step failed.
    case 'idle':
    case 'up-to-date':
    case 'error':
      return button(say('Check for updates', 'Sök efter uppdateringar'), () => ask(bridge.checkForUpdates));
    // There is no request to offer here, so the button closes the popover through the parent's
    // setter.
    case 'development':
      return button(say('Close', 'Stäng'), onClose);
    // Reached by `checking`, `downloading`, `installing` and `unsupported`, where there is nothing
    // to press.
    default:
      return null;
  }
}

/**
 * noticeTexts decides whether there is a banner at all, and the status then decides on the button
 * or the progress bar. An error without a known version gives no texts, so it shows up in
 * UpdateControl but not here.
 */
function UpdateNotice({ state, bridge }: Shown) {
  const { say } = useTexts();
  const { status, percent } = state;
  const texts = noticeTexts(state);
  if (!texts) return null;
  // The request may be undefined. The button is drawn all the same, and `ask` then does nothing on
  // a click.
  const button = (label: string, request?: () => Promise<unknown>) => (
    <Button size="xs" onClick={() => ask(request)}>
      {label}
    </Button>
  );
  return (
    <div className={styles.notice} role="status">
      <StateIcon state={state} />
      {/* Before the text, whose room changes. */}
      {status === 'available' && button(say('Download now', 'Hämta nu'), bridge.downloadUpdate)}
      {status === 'downloaded' &&
        button(say('Restart and install', 'Starta om och installera'), bridge.installUpdate)}
      {status === 'error' && button(say('Try again', 'Försök igen'), bridge.checkForUpdates)}
      <p>
        <strong>{say(...texts.title)}</strong> {say(...texts.text)}
      </p>
      {status === 'downloading' && (
        <>
          <Progress className={styles.progress} value={percent} aria-label={`${percent}%`} />
          <span>{percent}%</span>
        </>
      )}
    </div>
  );
}

function StateIcon({ state: { status } }: { state: UpdateState }) {
  // Whatever isn't named here falls to the download icon, `error` and `installing` included. The
  // icon is hidden from screen readers, as the text beside it already tells the state.
  const Icon =
    status === 'downloaded'
      ? IconRotate
      : status === 'checking' || status === 'downloading'
        ? IconRefresh
        : IconDownload;
  return <Icon size={16} stroke={1.6} aria-hidden="true" />;
}
