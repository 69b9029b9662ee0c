import { TextInput } from '@mantine/core';
import { useStore } from 'zustand';
import { useTexts } from '../../shell/texts/texts.tsx';
import { emojiCategories } from './emoji-categories.ts';
import styles from './emoji-picker.module.css';
import type { Emojis } from './emojis.ts';

export function EmojiPicker({ emojis }: { emojis: Emojis }) {
  const { t, say } = useTexts();
  const { recent, category, search } = useStore(emojis.state);
  const current = emojiCategories.find(({ name }) => name === category) ?? emojiCategories[1]!;
  const wanted = search.trim();
  const isRecent = current === emojiCategories[0];
  const nameOf = ({ name, swedish = name }: typeof current) => say(name, swedish);

  const found = wanted
    ? emojiCategories.flatMap((each) => each.emojis.filter((emoji) => emoji.includes(wanted)))
    : isRecent
      ? recent
      : current.emojis;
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
    <section className={styles.picker} aria-label={t('emojis')}>
      <TextInput
        size="xs"
        type="search"
        data-autofocus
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
            title={nameOf(each)}
            aria-label={nameOf(each)}
            aria-pressed={each === current}
            onClick={() => emojis.state.setState({ category: each.name })}
          >
            {each.tab}
          </button>
        ))}
      </div>
      <div className={styles.lists}>
        {recent.length > 0 && !isRecent && !wanted && (
          <>
            <h3>{t('recent')}</h3>
            {grid(recent.slice(0, 12))}
          </>
        )}
        <h3>{wanted ? t('searchResults') : nameOf(current)}</h3>
        {found.length > 0 ? grid(found) : <p>{t('noRecentEmojisYet')}</p>}
      </div>
    </section>
  );
}
