/*
 * Asks for a password, the workspace's slug and a ticked box before it lets a deletion be
 * confirmed. The parent holds the form, the running state and the error; the dialog hands each
 * edit back through setForm and computes from the form whether it is ready. A submit that is ready
 * calls onConfirm, which takes no arguments because the parent already has the values.
 */
import { Button, Checkbox, TextInput } from '@mantine/core';
import { useTexts } from '../../shell/texts/texts.tsx';
import { DesktopModal, ModalActions } from '../../shell/ui/modal.tsx';
import { Notice } from '../../shell/ui/notice.tsx';
import { WorkButton } from '../../shell/ui/work-button.tsx';
import styles from './deletion-dialog.module.css';

/**
 * Serves as the blank starting value and, through typeof, as the type of the form, so a field
 * added here is required wherever a form is passed.
 */
export const emptyDeletion = { password: '', confirmation: '', acknowledgePermanent: false };

interface DeletionDialogProps {
  /**
   * The text that has to be typed to confirm, also shown in the label of that field.
   */
  slug: string;
  form: typeof emptyDeletion;
  /**
   * Takes the whole form, not a patch. That is why each field spreads the current form first;
   * without it the other two entries would be lost.
   */
  setForm: (form: typeof emptyDeletion) => void;
  running: boolean;
  error: string;
  onConfirm: () => void;
  onClose: () => void;
}

/** Ends a workspace only for someone who knows its password and its name and says so. */
export function DeletionDialog(props: DeletionDialogProps) {
  const { slug, form, setForm, running, onClose } = props;
  const { t, say } = useTexts();
  // The slug is compared exactly, with no trimming or change of case: for 'north', neither 'North'
  // nor 'north ' will do. The password only has to be non-empty here.
  const ready = form.password !== '' && form.confirmation === slug && form.acknowledgePermanent;
  return (
    <DesktopModal
      title={say('Permanently delete workspace', 'Radera workspace permanent')}
      busy={running}
      onClose={onClose}
    >
      <form
        className={styles.form}
        onSubmit={(event) => {
          // Keeps the browser from sending the form itself, which would load a new page.
          event.preventDefault();
          // The dialog's button stands inside the settings' own form, which must not be saved along.
          event.stopPropagation();
          // Checked here as well as on the button, so onConfirm does not depend on the button's
          // disabled state alone.
          if (ready) props.onConfirm();
        }}
      >
        <p className={styles.warning}>
          {say(
            'This deletes creators, fans, messages, scripts, analytics, employee access and all other CRM data. It cannot be undone.',
            'Detta raderar modeller, fans, meddelanden, scripts, analyser, personalåtkomst och övrig CRM-data. Åtgärden kan inte ångras.',
          )}
        </p>
        <TextInput
          type="password"
          label={say('Current password', 'Nuvarande lösenord')}
          autoComplete="current-password"
          value={form.password}
          onChange={(event) => setForm({ ...form, password: event.currentTarget.value })}
        />
        <TextInput
          label={say(`Type ${slug} to confirm`, `Skriv ${slug} för att bekräfta`)}
          autoComplete="off"
          spellCheck={false}
          value={form.confirmation}
          onChange={(event) => setForm({ ...form, confirmation: event.currentTarget.value })}
        />
        <Checkbox
          checked={form.acknowledgePermanent}
          onChange={(event) => setForm({ ...form, acknowledgePermanent: event.currentTarget.checked })}
          label={say(
            'I understand that all workspace data will be permanently deleted.',
            'Jag förstår att all workspace-data raderas permanent.',
          )}
        />
        <Notice tone="bad">{props.error}</Notice>
        <ModalActions>
          <Button variant="default" disabled={running} onClick={onClose}>
            {t('cancel')}
          </Button>
          <WorkButton type="submit" color="danger" disabled={!ready} busy={running}>
            {running
              ? say('Deleting...', 'Raderar...')
              : say('Delete everything permanently', 'Radera allt permanent')}
          </WorkButton>
        </ModalActions>
      </form>
    </DesktopModal>
  );
}
