import type { ScriptMediaItem, ScriptRow } from '../../../shared/scripts.ts';
import { firstVaultIds } from './media-list.ts';
import { scriptTags } from './script-filter.ts';
import { listScriptMediaItems } from './script-media.ts';

/** Lengths are counted as the service counts them. */
export const scriptLimits = { name: 64, message: 4000, notes: 1000, tag: 32, tags: 12 };

/** What the editor is working on. */
export interface ScriptForm {
  title: string;
  body: string;
  category: string;
  /** Null while the typed price can't be read. */
  price_cents: number | null;
  internal_notes: string;
  tags: string[];
  /** The tag being typed. It is only stored once it is added. */
  tagInput: string;
  /** Null for a script that all creators share. */
  creatorId: number | null;
  media_items: ScriptMediaItem[];
}

export const emptyScriptForm = (creatorId: number | null = null): ScriptForm => ({
  title: '',
  body: '',
  category: 'All',
  price_cents: 0,
  internal_notes: '',
  tags: [],
  tagInput: '',
  creatorId,
  media_items: [],
});

export const scriptFormOf = (script: ScriptRow): ScriptForm => ({
  title: script.title,
  body: script.body,
  category: script.category || 'All',
  price_cents: script.price_cents,
  internal_notes: script.internal_notes,
  tags: scriptTags(script),
  tagInput: '',
  creatorId: script.creator_id,
  media_items: listScriptMediaItems(script),
});

export function addScriptTag(form: ScriptForm): ScriptForm {
  const tag = form.tagInput
    .replace(/[<>\u0000-\u001f]/g, '')
    .trim()
    .slice(0, scriptLimits.tag);
  const isKnown = form.tags.some((other) => other.toLowerCase() === tag.toLowerCase());
  if (!tag || isKnown || form.tags.length >= scriptLimits.tags) return form;
  return { ...form, tags: [...form.tags, tag], tagInput: '' };
}

/** What the service is sent. */
export const scriptPayload = ({ tagInput: _, ...form }: ScriptForm) => ({
  ...form,
  title: form.title.trim(),
  body: form.body.trim(),
  internal_notes: form.internal_notes.trim(),
  price_cents: Math.round(form.price_cents ?? 0),
  ...firstVaultIds(form.media_items),
});

export type ScriptPayload = ReturnType<typeof scriptPayload>;
