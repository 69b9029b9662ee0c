import type { Service } from './service.ts';

const maxPages = 100;

/** Reads a list route to its end. The list is null when a page was refused or was no list. */
export async function fetchAllPages<Item>(
  service: Service,
  url: string,
  signal?: AbortSignal,
): Promise<{ response: Response; payload: Item[] | null }> {
  // Only path and query are kept, so a list is never read from another host.
  const address = new URL(url, 'http://window');
  const items: Item[] = [];
  for (let page = 0; page < maxPages; page++) {
    const response = await service.send(address.pathname + address.search, { signal });
    if (!response.ok) return { response, payload: null };
    const body: unknown = await response.json();
    if (!Array.isArray(body)) return { response, payload: null };
    items.push(...(body as Item[]));
    const cursor = response.headers.get('X-Next-Cursor');
    if (!cursor) return { response, payload: items };
    address.searchParams.set('cursor', cursor);
  }
  throw new Error('Dovra stopped an unexpectedly long paginated response');
}
