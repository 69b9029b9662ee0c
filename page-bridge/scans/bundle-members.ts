/**
 * Reads the media in bought bundles. A fan may own dozens, each request waits its turn, and the history of the open chat
 * is read every minute: so many are asked for at once, and none twice.
 */
import { firstText, recordsOf, type FanslyRecord } from '../../shared/fansly/records.ts';
import { createRecent } from '../../shared/recent.ts';
import type { PageContext } from '../context.ts';
import type { Gateway } from '../gateway/gateway.ts';

const AT_ONCE = 25;
const REMEMBERED = 400;
/** The addresses of pictures may run out. */
const MAX_AGE_MS = 60 * 60_000;
/** The purchases show without some of their pictures rather than too late. The next reading goes on from here. */
const PATIENCE_MS = 12_000;

export type ReadMembers = (
  ids: readonly string[],
  headers: Record<string, string>,
) => Promise<FanslyRecord[]>;

interface MemberNeeds extends Pick<PageContext, 'site' | 'clock'> {
  gateway: Pick<Gateway, 'fetchFanslyJson'>;
}

/** Never fails. What can't be read is left out. */
export function createMemberReader({ site, clock, gateway }: MemberNeeds): ReadMembers {
  /** One that Fansly doesn't know any more is an empty record. */
  const known = createRecent<string, { medium: FanslyRecord; readAt: number }>(REMEMBERED);

  async function read(ids: readonly string[], headers: Record<string, string>) {
    const query = `ids=${ids.map(encodeURIComponent).join()}&ngsw-bypass=true`;
    const address = `${site.apiOrigin}/api/v1/account/media?${query}`;
    const rows = recordsOf(await gateway.fetchFanslyJson(address, headers));
    return new Map(rows.map((row) => [firstText(row.id), row]));
  }

  return async (ids, headers) => {
    const startedAt = clock.millis();
    const media = new Map<string, FanslyRecord>();
    const missing: string[] = [];
    for (const id of ids) {
      const last = known.get(id);
      if (last && startedAt - last.readAt < MAX_AGE_MS) media.set(id, last.medium);
      else missing.push(id);
    }
    for (let size = AT_ONCE; missing.length > 0 && clock.millis() - startedAt < PATIENCE_MS;) {
      const asked = missing.splice(0, size);
      const told = await read(asked, headers).catch(() => null);
      if (!told) continue;
      for (const id of asked) {
        const medium = told.get(id) ?? (asked.length === 1 ? {} : undefined);
        if (!medium) {
          missing.push(id);
          continue;
        }
        media.set(id, medium);
        known.set(id, { medium, readAt: startedAt });
      }
      // One that is gone may keep Fansly from telling of the others.
      if (!asked.some((id) => told.has(id))) size = 1;
    }
    return [...media.values()].filter(({ id }) => firstText(id));
  };
}
