/**
 * Looks into Fansly's ledger for a sale that only a text has told of, and records what those have paid who may be meant.
 */
import { z } from 'zod';
import type { PurchaseAlert } from '../../shared/desktop-bridge.ts';
import type { Page } from '../platform/platform.ts';
import type { ImportFanBooks } from './fan-earnings.ts';
import type { DoPageWork } from './page-work.ts';

/** Whether the ledger has it by now. */
export type SearchSale = (page: Page, purchase: PurchaseAlert, agoMs: number) => Promise<boolean>;

const found = z.object({
  ok: z.literal(true),
  isTold: z.boolean(),
  books: z.array(z.looseObject({ ok: z.boolean() })),
});

export const createSearchSale =
  (doPageWork: DoPageWork, importFanBooks: ImportFanBooks): SearchSale =>
  async (page, { rawText: text, amountCents }, agoMs) => {
    const { data } = found.safeParse(await doPageWork(page, 'sale-search', { text, amountCents, agoMs }));
    for (const books of data?.books ?? []) await importFanBooks(page, books);
    return data?.isTold === true;
  };
