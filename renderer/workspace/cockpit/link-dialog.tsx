/*
 * Explains how a creator is connected through the Chrome extension and shows where the chosen one
 * stands. The dialog does no linking itself: status and last sync are read from the creators
 * store, so they change here as soon as that store does. Closing clears linkOpen in the cockpit's
 * state, and the second button leaves the opening of the profile to the cockpit.
 */
import { useStore } from 'zustand';
import { localDateTime } from '../../shell/format.ts';
import { useTexts } from '../../shell/texts/texts.tsx';
import { DesktopModal, ModalActions } from '../../shell/ui/modal.tsx';
import { useAppWindow } from '../../shell/window-context.tsx';
import styles from './browser-cockpit.module.css';
import { creatorConnectionLabel } from './connection-label.ts';
import { useCockpit } from './use-cockpit.ts';

/**
 * Each title doubles as the React key of its row, so the titles must stay distinct. The const
 * assertion keeps the pairs as tuples, which lets the destructuring below yield a title and a
 * text.
 */
const steps = [
  ['1. Add the model here', 'Create the model with handle/profile URL so the CRM has a local record.'],
  ['2. Open Fansly in Chrome', 'Log in directly on Fansly. The CRM never receives your password or cookies.'],
  [
    '3. Click the small CRM button on Fansly',
    'The extension detects the active model and marks it connected here.',
  ],
] as const;

export function LinkDialog() {
  const { cockpit } = useCockpit();
  const { t, language } = useTexts();
  const { navigation, workspace } = useAppWindow();
  const active = useStore(navigation.state, ({ activeCreatorId }) => activeCreatorId);
  const creators = useStore(workspace.creators.state, ({ value }) => value);
  // The active id is held as text, so the record's id is converted first: 7 matches "7". With
  // nothing chosen, or an id that is not in the list, creator is undefined; the label function is
  // still called with it, and the sync line says there was none.
  const creator = creators.find(({ id }) => String(id) === active);
  // Shared by the modal's own close handling and the Close button.
  const close = () => cockpit.state.setState({ linkOpen: false });
  return (
    <DesktopModal title="Link Fansly model" onClose={close}>
      <p>Connect through the Chrome extension while staying logged in directly on Fansly.</p>
      <ol className={styles.records}>
        {steps.map(([title, text]) => (
          <li key={title}>
            <b>{title}</b>
            <small>{text}</small>
          </li>
        ))}
      </ol>
      <p>
        Status: <b>{t(creatorConnectionLabel(creator))}</b>
        <br />
        {creator?.last_sync_at
          ? `Last sync ${localDateTime(creator.last_sync_at, language)}`
          : 'No extension sync yet'}
      </p>
      <ModalActions>
        <button type="button" onClick={close}>
          Close
        </button>
        <button type="button" onClick={() => cockpit.openCreatorProfile()}>
          Open Fansly
        </button>
      </ModalActions>
    </DesktopModal>
  );
}
