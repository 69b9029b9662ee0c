import type { ScriptRow } from '../../../shared/scripts.ts';
import type { Language } from '../../shell/texts/texts.tsx';

export const scriptCategories = ['All', 'PPV', 'Re-engage', 'Tips', 'Welcome', 'Free'] as const;

const swedish: Record<string, string> = {
  All: 'Alla',
  'Re-engage': 'Återaktivera',
  Welcome: 'Välkommen',
  Free: 'Gratis',
  Engagement: 'Engagemang',
};

export const scriptCategoryLabel = (category: string, language: Language): string =>
  (language === 'sv' && swedish[category]) || category;

export function scriptTags({
  tags_list,
  tags,
}: Pick<ScriptRow, 'tags'> & { tags_list?: string[] }): string[] {
  if (Array.isArray(tags_list)) return tags_list;
  try {
    const parsed: unknown = JSON.parse(tags || '[]');
    return Array.isArray(parsed) ? parsed.filter(Boolean).map(String) : [];
  } catch {
    return [];
  }
}

const holds = (texts: (string | null | undefined)[], wanted: string) =>
  texts
    .map((text) => text ?? '')
    .join(' ')
    .toLowerCase()
    .includes(wanted.trim().toLowerCase());

/** The scripts workspace's list: a tab stands for a category and for the tag of the same name. */
export const filterScripts = (scripts: readonly ScriptRow[], tab: string, query: string): ScriptRow[] =>
  scripts.filter(
    (script) =>
      (tab === 'All' || script.category === tab || scriptTags(script).includes(tab)) &&
      (!query || holds([script.title, script.body, script.internal_notes], query)),
  );

/** The list in a chat. What the team noted for itself is not searched there. */
export const searchChatScripts = (scripts: readonly ScriptRow[], query: string): readonly ScriptRow[] =>
  query.trim()
    ? scripts.filter((script) => holds([script.title, script.body, ...scriptTags(script)], query))
    : scripts;
