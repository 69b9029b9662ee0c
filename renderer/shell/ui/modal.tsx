import { Button } from '@mantine/core';
import { useState, type ReactNode } from 'react';
import { messageOf } from '../data/service.ts';
import { useTexts } from '../texts/texts.tsx';
import { IconX } from './icons.ts';
import { ModalFrame } from './modal-frame.tsx';
import styles from './modal.module.css';
import { Notice } from './notice.tsx';
import { WorkButton } from './work-button.tsx';

interface ModalProps {
  title: string;
  /** What the dialog is called, where its title says more than that. */
  label?: string;
  subtitle?: string;
  /** Of the button that closes the dialog, where its title alone doesn't say enough. */
  closeLabel?: string;
  width?: 'half' | 'cards' | 'full';
  /** What the user has entered and closing would lose. Once it has changed, Escape and a press beside the dialog ask. */
  draft?: unknown;
  /** Work is under way: the dialog stays. */
  busy?: boolean;
  onClose: () => void;
  children: ReactNode;
}

/** A dialog that closes by its button, by Escape and by a press beside it. */
export function DesktopModal({
  title,
  label = title,
  subtitle,
  closeLabel,
  width,
  children,
  ...props
}: ModalProps) {
  const { say } = useTexts();
  const [untouched] = useState(props.draft);
  const [asking, setAsking] = useState(false);
  const close = () => !props.busy && props.onClose();
  const isFilled = JSON.stringify(props.draft) !== JSON.stringify(untouched);
  const leave = () => {
    if (isFilled && !props.busy) setAsking(true);
    else close();
  };
  return (
    <ModalFrame
      label={label}
      width={width}
      unsaved={isFilled}
      onLeave={leave}
      head={
        <>
          <div className={styles.title}>
            <h2>{title}</h2>
            {subtitle && <p>{subtitle}</p>}
          </div>
          <button
            type="button"
            className={styles.close}
            aria-label={closeLabel ?? `${say('Close', 'Stäng')} ${title}`}
            onClick={close}
          >
            <IconX size={16} />
          </button>
        </>
      }
    >
      {children}
      {asking && (
        <Question
          title={say('Discard your changes?', 'Kasta dina ändringar?')}
          answer={say('Discard', 'Kasta')}
          refusal={say('Keep editing', 'Fortsätt redigera')}
          onAnswer={close}
          onClose={() => setAsking(false)}
        >
          {say(
            `What you entered under “${title}” is not saved.`,
            `Det du skrev under ”${title}” är inte sparat.`,
          )}
        </Question>
      )}
    </ModalFrame>
  );
}

/** The buttons at a dialog's end. */
export function ModalActions({ children }: { children: ReactNode }) {
  return <div className={styles.actions}>{children}</div>;
}

interface QuestionProps {
  title: string;
  answer: string;
  /** While the answer's work runs. */
  answering?: string;
  refusal?: string;
  /** Its failure is told in the dialog, which stays open. */
  onAnswer: () => unknown;
  onClose: () => void;
  /** Names the thing that is about to go. */
  children: ReactNode;
}

/** Asks before something is lost. The keyboard starts on the answer that changes nothing. */
export function Question({ title, answer, answering = answer, refusal, children, ...props }: QuestionProps) {
  const { t } = useTexts();
  const [busy, setBusy] = useState(false);
  const [error, setError] = useState('');

  async function agree() {
    setBusy(true);
    setError('');
    try {
      await props.onAnswer();
      props.onClose();
    } catch (failure) {
      setError(messageOf(failure, title));
      setBusy(false);
    }
  }

  return (
    <DesktopModal title={title} busy={busy} onClose={props.onClose}>
      <p className={styles.question}>{children}</p>
      <Notice tone="bad">{error}</Notice>
      <ModalActions>
        <Button data-autofocus variant="default" disabled={busy} onClick={props.onClose}>
          {refusal ?? t('cancel')}
        </Button>
        <WorkButton color="danger" busy={busy} onClick={() => void agree()}>
          {busy ? answering : answer}
        </WorkButton>
      </ModalActions>
    </DesktopModal>
  );
}
