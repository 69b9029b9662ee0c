/*
 * Lists the creators, lets one be chosen as the active one, and gives owners a short form to add
 * another. The choice is kept in the navigation store: a click calls selectCreator, and the
 * highlight follows from what the store then holds. The form keeps its fields and its error in
 * local state until it is submitted, then hands the fields to createCreator.
 */
import { useState } from 'react';
import { useStore } from 'zustand';
import { messageOf } from '../../shell/data/service.ts';
import { formatCents, localTime } from '../../shell/format.ts';
import { isOwner } from '../../shell/state/session.ts';
import { useTexts } from '../../shell/texts/texts.tsx';
import { Initial } from '../../shell/ui/initial.tsx';
import { useAppWindow, useAuth, useCreators } from '../../shell/window-context.tsx';
import { createCreator, emptyCreatorForm, type CreatorForm } from '../creators/creator-form.ts';
import styles from './browser-cockpit.module.css';
import { creatorConnectionLabel } from './connection-label.ts';

/**
 * Only an owner of the agency gets the form; others see the list alone. A row shows the handle, or
 * platform_creator_id when there is none, and adds the time of the last sync only if last_sync_at
 * is set.
 */
export function ModelsPanel() {
  const { t, language } = useTexts();
  const { navigation } = useAppWindow();
  const { listed } = useCreators();
  const { agency } = useAuth();
  // Held as text, hence the String(creator.id) in the comparison below, while selectCreator gets
  // the id unconverted.
  const active = useStore(navigation.state, ({ activeCreatorId }) => activeCreatorId);
  return (
    <section className={styles.panel}>
      <header>
        <h2>Models</h2>
        <small>Creator context required</small>
      </header>
      {isOwner(agency) && <NewModel />}
      <ul className={styles.rows}>
        {listed.map((creator) => (
          <li key={creator.id}>
            <button
              type="button"
              className={styles.row}
              aria-current={String(creator.id) === active}
              onClick={() => navigation.selectCreator(creator.id)}
            >
              <Initial text={creator.display_name} />
              <span>
                <b>{creator.display_name}</b>
                <small>{creator.handle || creator.platform_creator_id}</small>
                <small>
                  {t(creatorConnectionLabel(creator))}
                  {creator.last_sync_at && ` · ${localTime(creator.last_sync_at, language)}`}
                </small>
              </span>
              <small>{formatCents(creator.verified_revenue_cents)}</small>
            </button>
          </li>
        ))}
      </ul>
    </section>
  );
}

/**
 * Its state is kept apart from the panel's, so typing redraws the form and not the list of models.
 */
function NewModel() {
  const app = useAppWindow();
  // Each edit copies the form and replaces one field in the copy, so emptyCreatorForm is not
  // altered and can serve again for the reset.
  const [form, setForm] = useState(emptyCreatorForm);
  const [error, setError] = useState('');

  async function add() {
    // The message of an earlier failure disappears as soon as a new attempt begins.
    setError('');
    try {
      // The connection details are the same for each creator added here; the form has no fields
      // for them.
      await createCreator(app, form, { connectionStatus: 'manual', connectionSource: 'extension' });
      // Reached only when the creation succeeded. After a failure the typed values stay, ready for
      // another try.
      setForm(emptyCreatorForm);
    } catch (failure) {
      setError(messageOf(failure, 'Could not add creator'));
    }
  }

  return (
    <form
      className={styles.write}
      onSubmit={(event) => {
        // Stops the browser's own submit, which would reload the page and drop the form's local
        // state.
        event.preventDefault();
        void add();
      }}
    >
      <input
        placeholder="Model name"
        aria-label="Model name"
        value={form.displayName}
        onChange={({ currentTarget }) => setForm({ ...form, displayName: currentTarget.value })}
      />
      <input
        placeholder="@fansly_handle"
        aria-label="Fansly handle"
        value={form.handle}
        onChange={({ currentTarget }) => setForm({ ...form, handle: currentTarget.value })}
      />
      <select
        aria-label="Gender"
        value={form.gender}
        onChange={({ currentTarget }) =>
          setForm({ ...form, gender: currentTarget.value as CreatorForm['gender'] })
        }
      >
        <option value="female">Female</option>
        <option value="male">Male</option>
        <option value="transgender">Transgender</option>
      </select>
      {error && <p role="alert">{error}</p>}
      <button type="submit">Add model</button>
    </form>
  );
}
