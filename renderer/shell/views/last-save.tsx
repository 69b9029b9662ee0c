/*
 * Draws a cover with a progress bar while somebody is on their way out, and one button to go
 * without waiting. It keeps no state of its own: the lastSave store tells whether somebody leaves,
 * in which way and how far the saving is, and the serviceEnd store tells what leaving early would
 * cost. The button only calls leaveNow; the cover goes when `leaving` is empty again.
 */
import { Button, Progress } from '@mantine/core';
import '@mantine/core/styles/Progress.layer.css';
import { useStore } from 'zustand';
import { useTexts } from '../texts/texts.tsx';
import { CenteredScreen } from '../ui/centered-screen.tsx';
import { WindowCover } from '../ui/window-cover.tsx';
import { useAppWindow } from '../window-context.tsx';
import styles from './last-save.module.css';

/** Covers the window of somebody who leaves before their latest work is in the cloud. */
export function LastSave() {
  const { lastSave, serviceEnd } = useAppWindow();
  const { say } = useTexts();
  const leaving = useStore(lastSave.state, (state) => state.leaving);
  // Chooses the warning under the button: with work at risk, leaving now loses it; otherwise it
  // stays on this computer.
  const workAtRisk = useStore(serviceEnd, (state) => state.workAtRisk);
  if (!leaving) return null;
  // `quit` gets the words for closing the app, and any other way those for logging out.
  const { way, percent } = leaving;
  const title = say('Saving your latest work', 'Ditt senaste arbete sparas');
  return (
    <WindowCover label={title}>
      <CenteredScreen role="status">
        <h1>{title}</h1>
        <p>
          {way === 'quit'
            ? say(
                'Dovra closes as soon as your colleagues can see it.',
                'Dovra stängs så snart dina kollegor kan se det.',
              )
            : say(
                'You are logged out as soon as your colleagues can see it.',
                'Du loggas ut så snart dina kollegor kan se det.',
              )}
        </p>
        <Progress className={styles.progress} value={percent} aria-label={`${percent}%`} />
        <Button variant="default" onClick={() => lastSave.leaveNow()}>
          {way === 'quit' ? say('Close now', 'Stäng nu') : say('Log out now', 'Logga ut nu')}
        </Button>
        <small>
          {workAtRisk
            ? say(
                "If you leave now, it is lost: this computer can't keep it.",
                'Om du går nu går det förlorat: den här datorn kan inte behålla det.',
              )
            : say(
                'If you leave now, it stays on this computer until somebody of your agency logs in here again. Nobody else sees it before that.',
                'Om du går nu stannar det på den här datorn tills någon i din byrå loggar in här igen. Ingen annan ser det före dess.',
              )}
        </small>
      </CenteredScreen>
    </WindowCover>
  );
}
