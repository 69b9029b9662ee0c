/*
 * Lays the unsaved profile form over the stored account values and sends it to the service. The
 * typed form lives in a store handed in from outside, while the saving flag belongs to the mounted
 * screen. A save reports through the shared outcome, merges the answer into the session and then
 * drops the typed form.
 */
import { useState } from 'react';
import { createStore, useStore, type StoreApi } from 'zustand';
import type { AuthPayload } from '../../../shared/accounts.ts';
import { act } from '../../shell/data/service.ts';
import { useAppWindow, useAuth } from '../../shell/window-context.tsx';
import type { Outcome } from './use-outcome.ts';

export interface ProfileForm {
  agencyName: string;
  displayName: string;
  email: string;
}

/** What was typed, and the account that it was typed for. It outlasts the screen. */
export type UnsavedProfile = StoreApi<{ key: string; form: ProfileForm | null }>;

export const createUnsavedProfile = (): UnsavedProfile => createStore(() => ({ key: '', form: null }));

/** The form behind the agency's and the account's section. It follows the account whenever that changes. */
export function useProfile(outcome: Outcome, unsaved: UnsavedProfile) {
  const { service, session, texts } = useAppWindow();
  const { agency, user } = useAuth();
  const stored = {
    agencyName: agency?.name ?? '',
    displayName: user?.displayName ?? '',
    email: user?.email ?? '',
  };
  const key = JSON.stringify(stored);
  const edited = useStore(unsaved);
  const [saving, setSaving] = useState(false);
  // Typed text counts only while its key equals the stored values. If the display name was Ann
  // while typing and is now Anna, the keys differ and the stored form shows.
  const form = (edited.key === key && edited.form) || stored;

  return {
    form,
    saving,
    change: (patch: Partial<ProfileForm>) => unsaved.setState({ key, form: { ...form, ...patch } }),
    async save() {
      setSaving(true);
      await outcome.run('Could not save profile', async () => {
        const options = { method: 'PATCH', body: form } as const;
        const answer = await act<AuthPayload>(
          service,
          '/api/auth/profile',
          options,
          'Could not save profile',
        );
        session.merge(answer);
        unsaved.setState({ key: '', form: null });
        return texts().say('Settings saved.', 'Inställningarna sparades.');
      });
      // It is reached after a failure too, because outcome.run answers false instead of throwing;
      // what was typed then stays.
      setSaving(false);
    },
  };
}

export type Profile = ReturnType<typeof useProfile>;
