import { accountTexts } from './account.ts';
import { generalTexts } from './general.ts';
import { revenueTexts } from './revenue.ts';
import { scriptsTexts } from './scripts.ts';
import { workspaceTexts } from './workspace.ts';

const rows = { ...generalTexts, ...accountTexts, ...workspaceTexts, ...scriptsTexts, ...revenueTexts };

export type TextKey = keyof typeof rows;

const table = (column: 0 | 1) =>
  Object.fromEntries(Object.entries(rows).map(([key, row]) => [key, row[column]])) as Record<TextKey, string>;

/** The texts that screens share, by language and key. */
export const uiTranslations = { en: table(0), sv: table(1) } as const;
