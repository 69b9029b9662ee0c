/*
 * The dialog in which a script is written or changed. ScriptEditorModal keeps everything typed in
 * one ScriptForm object: most fields hand it a patch through change, while Tags hands back a whole
 * new form. Submitting first makes sure that the price could be read, then save turns the form
 * into a payload and waits for onSave. A failure is shown above the fields and the dialog stays
 * open with what was typed; after a success it is up to the caller to take the dialog away.
 */
import { Button, NativeSelect, Textarea, TextInput } from '@mantine/core';
import { useState } from 'react';
import type { CreatorWithStats } from '../../../shared/creators.ts';
import type { ScriptRow } from '../../../shared/scripts.ts';
import { messageOf } from '../../shell/data/service.ts';
import { useTexts } from '../../shell/texts/texts.tsx';
import { IconPlus, IconX } from '../../shell/ui/icons.ts';
import { DesktopModal, ModalActions } from '../../shell/ui/modal.tsx';
import { Notice } from '../../shell/ui/notice.tsx';
import { WorkButton } from '../../shell/ui/work-button.tsx';
import { MediaRow } from './media-row.tsx';
import { focusPriceField, ScriptPriceField } from './price-field.tsx';
import styles from './script-editor.module.css';
import {
  addScriptTag,
  emptyScriptForm,
  scriptFormOf,
  scriptLimits,
  scriptPayload,
  type ScriptForm,
  type ScriptPayload,
} from './script-form.ts';

interface ScriptEditorModalProps {
  /** Null to write a new one. */
  script: ScriptRow | null;
  /** The creator whose scripts are listed; null for all. */
  scopeId: number | null;
  /**
   * The choice of an owner is only offered when there is more than one. With a single creator the
   * form keeps the creatorId it began with.
   */
  creators: readonly CreatorWithStats[];
  /** Fails with a sentence for the user. */
  onSave: (payload: ScriptPayload) => Promise<void>;
  /**
   * Called by Cancel and by the modal itself, but not by save. Whoever passes onSave has to
   * unmount the dialog once the script is stored.
   */
  onClose: () => void;
}

export function ScriptEditorModal({ script, scopeId, creators, onSave, onClose }: ScriptEditorModalProps) {
  const { t } = useTexts();
  // Read once, when the dialog mounts. Another script or scopeId passed later does not reset the
  // fields, so the dialog has to be mounted anew for each script.
  const [form, setForm] = useState(() => (script ? scriptFormOf(script) : emptyScriptForm(scopeId)));
  const [error, setError] = useState('');
  const [busy, setBusy] = useState(false);
  // Takes only the fields that differ, as in change({ title: 'Opener' }), and leaves the others as
  // they are.
  const change = (patch: Partial<ScriptForm>) => {
    // What was missing may just have been typed.
    setError('');
    // Merges into the latest form and not the rendered one, so that two patches in the same event
    // don't undo each other.
    setForm((current) => ({ ...current, ...patch }));
  };

  // Doesn't reject when onSave does: the failure ends up in error, which is why the submit handler
  // need not wait for it.
  async function save() {
    setError('');
    setBusy(true);
    try {
      // The payload has trimmed texts and a price in whole cents. It lacks tagInput, so a tag that
      // was typed but not added is not stored.
      await onSave(scriptPayload(form));
    } catch (failure) {
      setError(messageOf(failure, t('scriptSaveFailed')));
      // Only a failure ends the busy state. After a success it lasts until the dialog is gone, so
      // the same script can't be sent again in between.
      setBusy(false);
    }
  }

  return (
    <DesktopModal
      title={t(script ? 'editScript' : 'addScript')}
      width="half"
      draft={form}
      busy={busy}
      onClose={onClose}
    >
      <form
        className={styles.form}
        onSubmit={(event) => {
          // Without this the browser would submit the form itself and load the page anew.
          event.preventDefault();
          // Compared with null, since 0 is a valid price for a free script. Null means that the
          // typed price can't be read, and the user is taken to that field instead of having
          // something else saved.
          if (form.price_cents === null) focusPriceField(event.currentTarget);
          else if (!busy) void save();
        }}
      >
        <Notice tone="bad">{error}</Notice>
        <TextInput
          data-autofocus
          label={t('scriptName')}
          placeholder={t('scriptEnterName')}
          maxLength={scriptLimits.name}
          value={form.title}
          onChange={({ currentTarget }) => change({ title: currentTarget.value })}
          rightSection={<Count text={form.title} limit={scriptLimits.name} />}
          rightSectionWidth={64}
        />
        <Textarea
          label={t('scriptMessage')}
          description={t('scriptMessageOptionalPpv')}
          placeholder={t('scriptTypeMessage')}
          rows={5}
          maxLength={scriptLimits.message}
          value={form.body}
          onChange={({ currentTarget }) => change({ body: currentTarget.value })}
        />
        <fieldset className={styles.media}>
          <legend>{t('scriptMediaOptional')}</legend>
          <ScriptPriceField
            cents={form.price_cents}
            onChangeCents={(price_cents) => change({ price_cents })}
          />
          <MediaRow
            media={form.media_items}
            onChange={(media_items) => change({ media_items })}
            creatorId={form.creatorId ?? scopeId}
          />
        </fieldset>
        <Tags form={form} onChange={setForm} />
        <div>
          <Textarea
            label={t('scriptNotesOptional')}
            placeholder={t('scriptNotesPlaceholder')}
            rows={3}
            maxLength={scriptLimits.notes}
            value={form.internal_notes}
            onChange={({ currentTarget }) => change({ internal_notes: currentTarget.value })}
          />
          <Count text={form.internal_notes} limit={scriptLimits.notes} />
        </div>
        {creators.length > 1 && (
          <NativeSelect
            label={t('creators')}
            data={[
              { value: '', label: t('allCreators') },
              ...creators.map(({ id, display_name, handle }) => ({
                value: String(id),
                label: display_name || handle || 'Fansly',
              })),
            ]}
            value={String(form.creatorId ?? '')}
            onChange={({ currentTarget }) => change({ creatorId: Number(currentTarget.value) || null })}
          />
        )}
        <ModalActions>
          <Button variant="default" disabled={busy} onClick={onClose}>
            {t('cancel')}
          </Button>
          <WorkButton type="submit" busy={busy}>
            {t('scriptSave')}
          </WorkButton>
        </ModalActions>
      </form>
    </DesktopModal>
  );
}

/**
 * Counts UTF-16 units, as maxLength does, so the figure reaches the limit exactly when the field
 * stops taking text. An emoji such as 😀 counts as two.
 */
const Count = ({ text, limit }: { text: string; limit: number }) => (
  <small className={styles.count}>
    {text.length} / {limit}
  </small>
);

/**
 * Holds no state of its own: both the text being typed and the tags added live in the form, and
 * each change passes on a full copy. Removing a tag filters by its exact text.
 */
function Tags({ form, onChange }: { form: ScriptForm; onChange: (form: ScriptForm) => void }) {
  const { t } = useTexts();
  return (
    <div className={styles.tags}>
      <TextInput
        label={t('scriptTagsOptional')}
        placeholder={t('scriptSelectOrCreateTag')}
        maxLength={scriptLimits.tag}
        value={form.tagInput}
        onChange={({ currentTarget }) => onChange({ ...form, tagInput: currentTarget.value })}
        onKeyDown={(event) => {
          // Other keys go on to the input untouched.
          if (event.key !== 'Enter') return;
          // Enter in a single-line field would otherwise submit the surrounding form and save the
          // script while a tag is being typed.
          event.preventDefault();
          // The form comes back unchanged when the tag is empty, already there or one too many.
          // With "vip" among the tags, typing "VIP" adds nothing and the text stays in the field;
          // a tag that is added empties it.
          onChange(addScriptTag(form));
        }}
        rightSection={
          <Button
            size="xs"
            px={6}
            variant="subtle"
            aria-label={t('scriptAddTag')}
            onClick={() => onChange(addScriptTag(form))}
          >
            <IconPlus size={15} />
          </Button>
        }
      />
      {form.tags.length > 0 && (
        <div className={styles.chips}>
          {form.tags.map((tag) => (
            <button
              key={tag}
              type="button"
              title={t('remove')}
              onClick={() => onChange({ ...form, tags: form.tags.filter((other) => other !== tag) })}
            >
              {tag}
              <IconX size={11} aria-hidden="true" />
            </button>
          ))}
        </div>
      )}
    </div>
  );
}
