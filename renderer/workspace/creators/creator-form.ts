import { createStore, type StoreApi } from 'zustand/vanilla';
import type { CreatorWithStats } from '../../../shared/creators.ts';
import { fanslyHandleIn } from '../../../shared/fansly/handles.ts';
import type { AppWindow } from '../../shell/app-window.ts';
import { act } from '../../shell/data/service.ts';
import type { Texts } from '../../shell/texts/texts.tsx';

/** What the add dialog collects. It outlasts the dialog; only a stored creator empties it. */
export interface CreatorForm {
  displayName: string;
  handle: string;
  /** A picture's data URL, or empty. */
  avatarUrl: string;
  gender: CreatorWithStats['gender'];
  isVisible: boolean;
  employeeIds: number[];
}

export const emptyCreatorForm: CreatorForm = {
  displayName: '',
  handle: '',
  avatarUrl: '',
  gender: 'female',
  isVisible: true,
  employeeIds: [],
};

export type CreatorFormStore = StoreApi<CreatorForm>;
export const createCreatorForm = (): CreatorFormStore => createStore(() => emptyCreatorForm);

/** With its fields as they are stored: trimmed, and the handle without its "@" or the address it was pasted with. */
export const tidyCreatorForm = (form: CreatorForm): CreatorForm => ({
  ...form,
  displayName: form.displayName.trim(),
  handle: fanslyHandleIn(form.handle) || form.handle.trim(),
});

/** What is missing or wrong in a tidy form, as a sentence; empty when nothing is. */
export function creatorFormFault({ displayName, handle, gender }: CreatorForm, { say }: Texts): string {
  if (!displayName) return say('Creator name is required', 'Modellnamn krävs');
  if (!handle) return say('Fansly handle is required', 'Fansly-handle krävs');
  if (!fanslyHandleIn(handle)) {
    return say(
      'A Fansly handle has only letters, digits, “.”, “_” and “-”. You can also paste the address of her profile.',
      'En Fansly-handle har bara bokstäver, siffror, ”.”, ”_” och ”-”. Du kan också klistra in adressen till hennes profil.',
    );
  }
  return gender ? '' : say('Gender is required', 'Kön krävs');
}

/** Stores a new creator and turns to them. Fails with a sentence for the user. */
export async function createCreator(
  { service, workspace, navigation, texts }: AppWindow,
  input: CreatorForm,
  { connectionStatus, connectionSource }: { connectionStatus: string; connectionSource: string },
): Promise<CreatorWithStats> {
  const form = tidyCreatorForm(input);
  const fault = creatorFormFault(form, texts());
  if (fault) throw new Error(fault);
  const body = {
    platform: 'fansly',
    platformCreatorId: `handle:${form.handle.toLowerCase()}`,
    ...form,
    handle: `@${form.handle}`,
    avatarUrl: dataImageUrlOnly(form.avatarUrl) || null,
    connectionStatus,
    connectionSource,
  };
  const creator = await act<CreatorWithStats>(
    service,
    '/api/creators',
    { method: 'POST', body },
    'Could not add creator',
  );
  navigation.selectCreator(creator.id);
  // The creator is stored, whatever becomes of the list: the window reads it again by itself.
  await workspace.reloadCreators().catch(() => undefined);
  return creator;
}

/** Only pictures that lie in the text itself are stored with a creator. */
export function dataImageUrlOnly(value: unknown): string {
  const text = typeof value === 'string' ? value.trim() : '';
  return text.startsWith('data:image/') ? text : '';
}
