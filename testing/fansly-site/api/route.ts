import type { Creator } from '../creator.ts';
import type { Faults } from '../faults.ts';
import type { World } from '../world.ts';

export interface ApiRequest {
  world: World;
  faults: Faults;
  /** Who signed the request. */
  creator: Creator;
  query: Record<string, string>;
  body: any;
}

/** Answers what stands as `response` in the envelope. */
export type ApiRoute = (request: ApiRequest) => unknown;

export class ApiError extends Error {
  constructor(
    readonly status: number,
    readonly code: number,
    message: string,
  ) {
    super(message);
  }
}

/** A page of a list, as `limit` and `offset` ask for it. */
export function slice<Item>(items: readonly Item[], query: Record<string, string>, limit = 100): Item[] {
  const offset = Number(query.offset ?? 0);
  return items.slice(offset, offset + Number(query.limit ?? limit));
}

export const newestFirst = <Item extends { id: string }>(items: readonly Item[]): Item[] =>
  items.toSorted((a, b) => (BigInt(a.id) > BigInt(b.id) ? -1 : 1));

/** Lists that are read backwards name the last item they have; "0" means from the newest on. */
export const before = <Item extends { id: string }>(items: readonly Item[], id = '0'): Item[] =>
  BigInt(id) ? items.filter((item) => BigInt(item.id) < BigInt(id)) : [...items];
