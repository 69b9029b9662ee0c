/*
 * Draws the emoji panel: a search field, a row of tabs and the emojis of the chosen tab or of the
 * search. The chosen category and the search text live in the shared store of Emojis, so they
 * outlast the panel being closed. A click hands the emoji to insertEmojiIntoComposer, which also
 * reorders the recent list in that store, while the open lists go on showing the copy they took
 * when they mounted.
 */
import { TextInput } from '@mantine/core';
import { useState } from 'react';
import { useStore } from 'zustand';
import { useTexts, type Texts } from '../../shell/texts/texts.tsx';
import { emojiCategories, type EmojiCategory } from './emoji-categories.ts';
import styles from './emoji-picker.module.css';
import type { Emojis } from './emojis.ts';

export function EmojiPicker({ emojis }: { emojis: Emojis }) {
  const { t, say } = useTexts();
  const { category, search } = useStore(emojis.state);
  // A name that matches no category falls back to the second entry, Smileys, because the first has
  // no emojis of its own.
  const current = emojiCategories.find(({ name }) => name === category) ?? emojiCategories[1]!;
  const wanted = search.trim();
  return (
    <section className={styles.picker} aria-label={t('emojis')}>
      <TextInput
        size="xs"
        type="search"
        placeholder={t('searchEmojis')}
        aria-label={t('searchEmojis')}
        value={search}
        onChange={({ currentTarget }) => emojis.state.setState({ search: currentTarget.value })}
      />
      <div className={styles.tabs}>
        {emojiCategories.map((each) => (
          <button
            key={each.name}
            type="button"
            title={nameOf(each, say)}
            aria-label={nameOf(each, say)}
            aria-pressed={each === current}
            onClick={() => emojis.state.setState({ category: each.name })}
          >
            {each.tab}
          </button>
        ))}
      </div>
      <EmojiLists key={current.name} emojis={emojis} category={current} wanted={wanted} />
    </section>
  );
}

interface EmojiListsProps {
  emojis: Emojis;
  category: EmojiCategory;
  wanted: string;
}

/**
 * The caller keys this by category name, so another tab mounts it anew and takes a fresh copy of
 * the recent emojis. Typing a search does not.
 */
function EmojiLists({ emojis, category, wanted }: EmojiListsProps) {
  const { t, say } = useTexts();
  // As they were when the lists opened: the next pick must not find another emoji in the place of the last.
  const [recent] = useState(() => emojis.state.getState().recent);
  // Compared by identity, which works because the category passed in is taken from the same array.
  const isRecent = category === emojiCategories[0];
  // A search outranks the chosen tab and runs through every category.
  const found = wanted
    ? emojiCategories.flatMap((each) => each.emojis.filter((emoji) => emoji.includes(wanted)))
    : isRecent
      ? recent
      : category.emojis;
  // The index keeps the keys distinct when a list holds an emoji twice: a search for 🔥 finds it in
  // both Hearts and Symbols.
  const grid = (list: readonly string[]) => (
    <div className={styles.grid}>
      {list.map((emoji, index) => (
        <button
          key={`${index} ${emoji}`}
          type="button"
          onClick={() => void emojis.insertEmojiIntoComposer(emoji)}
        >
          {emoji}
        </button>
      ))}
    </div>
  );
  return (
    <div className={styles.lists}>
      {recent.length > 0 && !isRecent && !wanted && (
        <>
          <h3>{t('recent')}</h3>
          {grid(recent.slice(0, 12))}
        </>
      )}
      <h3>{wanted ? t('searchResults') : nameOf(category, say)}</h3>
      {found.length > 0 ? grid(found) : <p>{t('noRecentEmojisYet')}</p>}
    </div>
  );
}

/**
 * Smileys has no Swedish name, so both languages get 'Smileys'; Recent gives 'Senaste' in Swedish.
 */
const nameOf = ({ name, swedish = name }: EmojiCategory, say: Texts['say']) => say(name, swedish);
