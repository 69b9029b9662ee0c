/*
 * Keeps the picker's state and carries out a pick. The recent emojis are read from memory once, at
 * creation; each pick then updates the store, writes the list back and only afterwards tries the
 * clipboard and the page in front.
 */
import { createStore, type StoreApi } from 'zustand/vanilla';
import type { AppWindow } from '../../shell/app-window.ts';
import type { Front } from '../pages/front.ts';
import type { FanslyPages } from '../pages/pages.ts';
import { runInPage } from '../pages/run-in-page.ts';
import { typeIntoComposer } from './type-into-composer.ts';

const STORED_AS = 'crmHostRecentEmojis';
const MOST_RECENT = 24;

export interface EmojiState {
  /** The newest first. */
  recent: readonly string[];
  category: string;
  search: string;
}

export interface Emojis {
  state: StoreApi<EmojiState>;
  /** Types it into the chat in front. It is on the clipboard too, in case the page has no place for it. */
  insertEmojiIntoComposer(emoji: string): Promise<void>;
}

export function createEmojis(
  { environment: { memory } }: Pick<AppWindow, 'environment'>,
  pages: Pick<FanslyPages, 'element'>,
  front: Pick<StoreApi<Front>, 'getState'>,
): Emojis {
  const state = createStore<EmojiState>(() => ({
    recent: readRecent(memory.getItem(STORED_AS)),
    category: 'Smileys',
    search: '',
  }));
  return {
    state,
    async insertEmojiIntoComposer(emoji) {
      // Taking the emoji out first moves it to the front without a duplicate: picking C from A, B,
      // C gives C, A, B.
      const others = state.getState().recent.filter((used) => used !== emoji);
      const recent = [emoji, ...others].slice(0, MOST_RECENT);
      state.setState({ recent });
      memory.setItem(STORED_AS, JSON.stringify(recent));
      const page = pages.element(front.getState().creatorId);
      // Both attempts run side by side and neither failure rejects the pick. A missing clipboard
      // or page merely yields undefined here.
      await Promise.allSettled([
        navigator.clipboard?.writeText(emoji),
        page?.run && runInPage(page, typeIntoComposer, emoji),
      ]);
    },
  };
}

/**
 * Nothing stored, broken JSON or a value that is no array gives an empty list; entries that are
 * not strings are dropped.
 */
function readRecent(stored: string | null): string[] {
  try {
    const list: unknown = JSON.parse(stored ?? '[]');
    return Array.isArray(list) ? list.filter((emoji) => typeof emoji === 'string') : [];
  } catch {
    return [];
  }
}
