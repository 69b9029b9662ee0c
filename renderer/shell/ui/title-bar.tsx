/*
 * Draws the window's name and its three control buttons, but only where the bridge reports
 * `win32`. The fullscreen state comes from the shell, by a subscription and one question on
 * mounting, and it decides what the middle button shows. A click only asks the shell for a change;
 * the button follows once the shell reports the new state.
 */
import { IconArrowsDiagonal, IconArrowsDiagonalMinimize2, IconMinus, IconX } from './icons.ts';
import { useEffect, useState } from 'react';
import type { DesktopBridge } from '../../../shared/desktop-bridge.ts';
import styles from './title-bar.module.css';

/** Moves and controls the main window on Windows, where it has no frame of its own. */
export function WindowsTitleBar({ bridge }: { bridge: DesktopBridge }) {
  // The hooks live in the inner component, so on other platforms the root element gets no class
  // and the shell is not asked for its state.
  return bridge.platform === 'win32' ? <TitleBar bridge={bridge} /> : null;
}

function TitleBar({ bridge }: { bridge: DesktopBridge }) {
  const fullscreen = useFullscreen(bridge);

  useEffect(() => {
    const { classList } = document.documentElement;
    classList.add('dovraWindowsDesktop');
    return () => classList.remove('dovraWindowsDesktop');
  }, []);

  // The methods are handed over without their bridge and called bare, so they must not rely on
  // `this`. Both forms of the middle button call the same toggle; just the words and the icon
  // differ.
  const controls = [
    { name: 'Minimize Dovra', hint: 'Minimize', Icon: IconMinus, run: bridge.minimizeWindow },
    fullscreen
      ? {
          name: 'Restore Dovra to a window',
          hint: 'Restore down',
          Icon: IconArrowsDiagonalMinimize2,
          run: bridge.toggleWindowFullscreen,
        }
      : {
          name: 'Enter fullscreen',
          hint: 'Fullscreen',
          Icon: IconArrowsDiagonal,
          run: bridge.toggleWindowFullscreen,
        },
    { name: 'Close Dovra', hint: 'Close', Icon: IconX, run: bridge.closeWindow },
  ];
  return (
    <header className={styles.bar} aria-label="Dovra window title bar">
      <span className={styles.name} aria-hidden="true">
        <i />
        dovra
      </span>
      <div role="toolbar" aria-label="Window controls">
        {controls.map(({ name, hint, Icon, run }) => (
          <button
            key={hint}
            type="button"
            aria-label={name}
            title={hint}
            onClick={() => void run?.().catch(() => undefined)}
          >
            <Icon size={15} stroke={1.6} />
          </button>
        ))}
      </div>
    </header>
  );
}

/** The main window opens full screen, so that is assumed until the shell has answered. */
function useFullscreen(bridge: DesktopBridge) {
  const [fullscreen, setFullscreen] = useState(true);
  useEffect(() => {
    // An answer can arrive after unmounting or a change of bridge; this flag keeps it from setting
    // the state.
    let gone = false;
    const adopt = (state: { fullscreen: boolean } | null) => {
      if (state && !gone) setFullscreen(state.fullscreen);
    };
    // Subscribing comes before asking, so a change made while the answer is on its way is heard as
    // well.
    const unsubscribe = bridge.onWindowState?.(adopt);
    // If the question fails or the bridge doesn't offer it, the assumed fullscreen stays until an
    // event says otherwise.
    void bridge.getWindowState?.().then(adopt, () => undefined);
    return () => {
      gone = true;
      unsubscribe?.();
    };
  }, [bridge]);
  return fullscreen;
}
