import { createContext, useContext, useMemo, type ReactNode } from 'react';
import { uiTranslations, type TextKey } from './dictionary/index.ts';

export type Language = keyof typeof uiTranslations;

export const isLanguage = (value: unknown): value is Language => value === 'en' || value === 'sv';

/** The text of a key in the language, else in English, else the key itself. */
function translate(language: Language, key: TextKey): string {
  return uiTranslations[language][key] || uiTranslations.en[key] || key;
}

/** What a screen needs to speak: `t` reads the shared dictionary, `say` picks one of the screen's own texts. */
export interface Texts {
  language: Language;
  t: (key: TextKey) => string;
  say: (english: string, swedish: string) => string;
}

export function textsFor(language: Language): Texts {
  return {
    language,
    t: (key) => translate(language, key),
    say: (english, swedish) => (language === 'sv' ? swedish : english),
  };
}

/** The language that the page states; for code that stands above the components which know it. */
export const documentTexts = () => textsFor(document.documentElement.lang === 'sv' ? 'sv' : 'en');

const TextsContext = createContext(textsFor('en'));

export function TextsProvider({ language, children }: { language: Language; children: ReactNode }) {
  const value = useMemo(() => textsFor(language), [language]);
  return <TextsContext value={value}>{children}</TextsContext>;
}

export const useTexts = () => useContext(TextsContext);
