/*
 * Collects the data of a new creator and passes them on once they are complete, without creating
 * the record itself. The fields live in a store handed in by the caller, and each input writes its
 * own part there; the dialog keeps just the error text. On submit the form is tidied and tested,
 * and then either the fault is shown or the draft goes to onSubmit. The assigned employees belong
 * to the same form and are picked from a list that is refreshed when the dialog appears.
 */
import { Button, Checkbox, NativeSelect, TextInput } from '@mantine/core';
import { useEffect, useState } from 'react';
import { useStore } from 'zustand';
import { messageOf } from '../../shell/data/service.ts';
import { useTexts } from '../../shell/texts/texts.tsx';
import { IconPhoto } from '../../shell/ui/icons.ts';
import { DesktopModal, ModalActions } from '../../shell/ui/modal.tsx';
import { Notice } from '../../shell/ui/notice.tsx';
import { useAppWindow } from '../../shell/window-context.tsx';
import styles from './add-creator-dialog.module.css';
import { readAvatarFile } from './avatar-file.ts';
import {
  creatorFormFault,
  tidyCreatorForm,
  type CreatorForm,
  type CreatorFormStore,
} from './creator-form.ts';

interface AddCreatorDialogProps {
  /**
   * Made outside, so what was typed does not depend on this dialog staying mounted.
   */
  form: CreatorFormStore;
  /** Hears of a complete form; nothing is stored yet. */
  onSubmit: (form: CreatorForm) => void;
  onClose: () => void;
}

export function AddCreatorDialog({ form: store, onSubmit, onClose }: AddCreatorDialogProps) {
  const texts = useTexts();
  const { t, say } = texts;
  // Reads the whole store, so a change to one field redraws the dialog with the new values.
  const form = useStore(store);
  const [error, setError] = useState('');

  // Puts the picture into the form as a data URL, which the preview shows at once and which goes
  // along with the draft on submit.
  async function chooseImage(file: File | undefined) {
    // Clearing the file picker can leave no file; the picture chosen before then stays.
    if (!file) return;
    setError('');
    try {
      // The store is written only after the file has been read, so an unreadable one leaves the
      // former avatarUrl in place.
      store.setState({ avatarUrl: await readAvatarFile(file) });
    } catch (failure) {
      const fallback = say('Could not read the profile image', 'Kunde inte läsa profilbilden');
      setError(messageOf(failure, fallback));
    }
  }

  function submitCreatorDraft() {
    // The tidied draft, not the form as typed, is what gets checked and passed on.
    const draft = tidyCreatorForm(form);
    const fault = creatorFormFault(draft, texts);
    // Set in either case: an empty fault wipes the message of an earlier try.
    setError(fault);
    if (!fault) onSubmit(draft);
  }

  return (
    <DesktopModal title={t('addCreatorTitle')} onClose={onClose}>
      <form
        className={styles.form}
        onSubmit={(event) => {
          // Keeps the browser from submitting the form itself and reloading the page.
          event.preventDefault();
          submitCreatorDraft();
        }}
      >
        <label className={styles.picture}>
          <span>
            {form.avatarUrl ? <img src={form.avatarUrl} alt="" /> : <IconPhoto size={22} stroke={1.3} />}
          </span>
          {t('uploadProfileImage')}
          <input
            type="file"
            accept="image/*"
            onChange={({ currentTarget }) => void chooseImage(currentTarget.files?.[0])}
          />
        </label>
        <TextInput
          data-autofocus
          required
          label={t('creatorName')}
          value={form.displayName}
          onChange={({ currentTarget }) => store.setState({ displayName: currentTarget.value })}
        />
        <TextInput
          required
          label={t('fanslyHandle')}
          placeholder="@handle"
          value={form.handle}
          onChange={({ currentTarget }) => store.setState({ handle: currentTarget.value })}
        />
        <NativeSelect
          required
          label={t('gender')}
          data={(['female', 'male', 'transgender'] as const).map((value) => ({ value, label: t(value) }))}
          value={form.gender}
          onChange={({ currentTarget }) =>
            store.setState({ gender: currentTarget.value as CreatorForm['gender'] })
          }
        />
        <Checkbox
          label={t('visibleInFansly')}
          checked={form.isVisible}
          onChange={({ currentTarget }) => store.setState({ isVisible: currentTarget.checked })}
        />
        <Assignments chosen={form.employeeIds} onChange={(employeeIds) => store.setState({ employeeIds })} />
        <Notice tone="bad">{error}</Notice>
        <ModalActions>
          <Button variant="default" onClick={onClose}>
            {t('cancel')}
          </Button>
          <Button type="submit">{t('nextLinkAccount')}</Button>
        </ModalActions>
      </form>
    </DesktopModal>
  );
}

/**
 * Keeps no selection of its own: the chosen ids come in, and a complete new array goes out through
 * onChange. A failed refresh of the employees is swallowed, so the dialog carries on with whatever
 * the store holds, and the hint above the boxes depends on whether there are members to show.
 */
function Assignments({ chosen, onChange }: { chosen: number[]; onChange: (ids: number[]) => void }) {
  const { workspace } = useAppWindow();
  const { t } = useTexts();
  const employees = useStore(workspace.employees.state, ({ value }) => value);
  // Somebody may have taken up an invitation since.
  useEffect(() => void workspace.refreshEmployees().catch(() => undefined), [workspace]);
  // Invitations and owners are not offered: of an owner, a manager and an open invitation, just
  // the manager gets a checkbox.
  const members = employees.filter(({ kind, role }) => kind !== 'invitation' && role !== 'owner');
  // With [3, 5] chosen, toggling 5 gives [3] and toggling 8 gives [3, 5, 8]. Both ways build a new
  // array, so the one in the store is not changed in place.
  const toggle = (id: number) =>
    onChange(chosen.includes(id) ? chosen.filter((other) => other !== id) : [...chosen, id]);
  return (
    <fieldset className={styles.team}>
      <legend>{t('assignedEmployees')}</legend>
      <p>{t(members.length ? 'assignedEmployeesHint' : 'noEmployeesYetCreator')}</p>
      {members.map(({ id, display_name, role }) => (
        <Checkbox
          key={id}
          checked={chosen.includes(id)}
          onChange={() => toggle(id)}
          label={
            <>
              {display_name} <small>{role === 'manager' ? t('manager') : role}</small>
            </>
          }
        />
      ))}
    </fieldset>
  );
}
