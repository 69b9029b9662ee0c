/**
 * Looks into Fansly's ledger for a sale that only a text has told of, and records what those have paid who may be meant.
 */
import { z } from 'zod';
import type { SaleSearchFields } from '../../shared/fansly/page-channels.ts';
import type { Page } from '../platform/platform.ts';
import type { ImportFanBooks } from './fan-earnings.ts';
import type { DoPageWork } from './page-work.ts';

export interface FoundSale {
  /** Whether the ledger has it by now. */
  isTold: boolean;
  /** The text is what somebody calls themselves, who hasn't paid that. */
  isName: boolean;
}

/** Null when nobody is known who may be meant, or the ledger can't be read. */
export type SearchSale = (page: Page, sale: SaleSearchFields) => Promise<FoundSale | null>;

const found = z.object({
  ok: z.literal(true),
  isTold: z.boolean().nullable(),
  isName: z.boolean(),
  books: z.array(z.looseObject({ ok: z.boolean() })),
});

export const createSearchSale =
  (doPageWork: DoPageWork, importFanBooks: ImportFanBooks): SearchSale =>
  async (page, sale) => {
    const { data } = found.safeParse(await doPageWork(page, 'sale-search', sale));
    for (const books of data?.books ?? []) await importFanBooks(page, books);
    return data && data.isTold !== null ? { isTold: data.isTold, isName: data.isName } : null;
  };
