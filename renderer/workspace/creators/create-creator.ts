/*
 * Checks and normalises the fields of a new creator, posts them, then selects the creator that
 * comes back and reloads the list. The checks come first, so an empty name, handle or gender
 * throws before a request is made.
 */
import type { CreatorWithStats } from '../../../shared/creators.ts';
import type { AppWindow } from '../../shell/app-window.ts';
import { act } from '../../shell/data/service.ts';

export interface NewCreator {
  displayName: string;
  /** With or without its "@". */
  handle: string;
  gender: CreatorWithStats['gender'];
  /** Only a picture's own data are kept, never an address. */
  avatarUrl?: string | null;
  /**
   * Left out counts as visible; only false hides the creator.
   */
  isVisible?: boolean;
  employeeIds?: number[];
  connectionStatus?: string;
  connectionSource?: string;
}

/** Adds a creator and turns to them. Fails with a sentence for the user. */
export async function createCreator(
  { service, navigation, workspace }: Pick<AppWindow, 'service' | 'navigation' | 'workspace'>,
  { displayName, handle, gender, avatarUrl, isVisible, employeeIds = [], ...connection }: NewCreator,
): Promise<CreatorWithStats> {
  const name = displayName.trim();
  const bareHandle = handle.trim().replace(/^@/, '');
  if (!name) throw new Error('Creator name is required');
  if (!bareHandle) throw new Error('Fansly handle is required');
  if (!gender) throw new Error('Gender is required');
  const body = {
    platform: 'fansly',
    platformCreatorId: `handle:${bareHandle.toLowerCase()}`,
    displayName: name,
    handle: `@${bareHandle}`,
    avatarUrl: dataImageUrlOnly(avatarUrl) || null,
    gender,
    isVisible: isVisible !== false,
    employeeIds,
    ...connection,
  };
  const options = { method: 'POST', body } as const;
  const creator = await act<CreatorWithStats>(service, '/api/creators', options, 'Could not add creator');
  // Needs the id from the answer, so it runs only after the post succeeded. The caller gets the
  // creator once the reload that follows is done.
  navigation.selectCreator(creator.id);
  await workspace.reloadCreators();
  return creator;
}

/**
 * A value that is not a string, or does not begin with "data:image/" after trimming, gives an
 * empty string, which createCreator turns into null.
 */
export function dataImageUrlOnly(value: unknown): string {
  const address = typeof value === 'string' ? value.trim() : '';
  return address.startsWith('data:image/') ? address : '';
}
