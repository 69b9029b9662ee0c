import type { Reader } from '../../store/database.ts';

/** A name as part of an address: `a` to `z`, digits and single hyphens, at most 48 characters. */
function slugify(value: string | null | undefined): string {
  const slug = (value || 'agency')
    .trim()
    .toLowerCase()
    .replaceAll(/[^a-z0-9]+/g, '-')
    .replaceAll(/^-|-$/g, '');
  return slug.slice(0, 48) || 'agency';
}

/** The first free slug for a name. An agency that is being renamed may keep its own. */
export function uniqueAgencySlug(db: Reader, name: string, excludeAgencyId = 0): string {
  const base = slugify(name);
  const taken = (slug: string) =>
    db.value('SELECT 1 FROM agencies WHERE slug = ? AND id <> ?', [slug, excludeAgencyId]) === 1;
  let slug = base;
  for (let number = 2; taken(slug); number += 1) slug = `${base}-${number}`;
  return slug;
}
