/*
 * Draws the invitation form and reports each edit without keeping any state of its own. The caller
 * owns the form, replaces it through `setForm` and sends it on `onSubmit`. The error comes from
 * the caller too, so a failed attempt can be told beside the values that caused it.
 */
import { Button, Checkbox, NativeSelect, TextInput } from '@mantine/core';
import type { CreatorWithStats } from '../../../shared/creators.ts';
import type { InviteForm } from '../../shell/state/workspace.ts';
import { useTexts } from '../../shell/texts/texts.tsx';
import { DesktopModal, ModalActions } from '../../shell/ui/modal.tsx';
import { Notice } from '../../shell/ui/notice.tsx';
import { WorkButton } from '../../shell/ui/work-button.tsx';
import { Initial } from '../../shell/ui/initial.tsx';
import styles from './invite-dialog.module.css';

/**
 * The starting form, and what the caller returns to after sending. The role select has a single
 * option and no change handler, so the 'manager' set here is the role that goes out.
 */
export const emptyInvite: InviteForm = { displayName: '', role: 'manager', email: '', creatorIds: [] };

interface InviteDialogProps {
  form: InviteForm;
  /**
   * Takes a whole form, not a change: spread the old one first, or the other fields are lost.
   */
  setForm: (form: InviteForm) => void;
  creators: CreatorWithStats[];
  agencyName?: string;
  sending: boolean;
  error: string;
  onSubmit: () => void;
  onClose: () => void;
}

export function InviteDialog(props: InviteDialogProps) {
  const { form, setForm, creators, agencyName, sending, onClose } = props;
  const { t, say } = useTexts();
  // Removes the id before adding it, so it can't stand twice. With [3, 5], ticking 7 gives [3, 5,
  // 7] and unticking 3 gives [5].
  const toggleCreator = (id: number, chosen: boolean) => {
    const others = form.creatorIds.filter((other) => other !== id);
    setForm({ ...form, creatorIds: chosen ? [...others, id] : others });
  };
  // A function as replacement keeps a `$` in the agency name literal, and an empty or absent name
  // leaves the words as they were. The words must match the hint's own text in each language, or
  // nothing is replaced.
  const hint = t('inviteHint').replace(say('this agency', 'denna byrå'), (words) => agencyName || words);
  return (
    <DesktopModal title={t('addEmployeeTitle')} onClose={onClose}>
      <form
        className={styles.form}
        noValidate
        onSubmit={(event) => {
          // Stops the browser from submitting the form itself and loading a new page.
          event.preventDefault();
          props.onSubmit();
        }}
      >
        <div className={styles.name}>
          <Initial text={form.displayName || 'N'} size={38} />
          <TextInput
            data-autofocus
            label={say('Name', 'Namn')}
            placeholder={t('employeeName')}
            value={form.displayName}
            onChange={({ currentTarget }) => setForm({ ...form, displayName: currentTarget.value })}
          />
        </div>
        <NativeSelect label={t('role')} data={[{ value: 'manager', label: t('manager') }]} />
        <TextInput
          type="email"
          label={t('emailAddress')}
          placeholder="name@youragency.com"
          value={form.email}
          onChange={({ currentTarget }) => setForm({ ...form, email: currentTarget.value })}
        />
        <fieldset className={styles.creators}>
          <legend>{t('creatorAccess')}</legend>
          <div>
            {creators.map(({ id, display_name, handle }) => (
              <Checkbox
                key={id}
                checked={form.creatorIds.includes(Number(id))}
                onChange={({ currentTarget }) => toggleCreator(Number(id), currentTarget.checked)}
                label={
                  <>
                    {display_name || handle} <small>{handle || 'Fansly'}</small>
                  </>
                }
              />
            ))}
          </div>
        </fieldset>
        <p className={styles.hint}>{hint}</p>
        <Notice tone="bad">{props.error}</Notice>
        <ModalActions>
          <Button variant="default" disabled={sending} onClick={onClose}>
            {t('cancel')}
          </Button>
          <WorkButton type="submit" busy={sending}>
            {t(sending ? 'sendingInvite' : 'sendInvite')}
          </WorkButton>
        </ModalActions>
      </form>
    </DesktopModal>
  );
}
