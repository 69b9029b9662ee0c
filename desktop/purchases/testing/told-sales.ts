/*
 * Keeps told sales in memory; each read hands out a fresh copy.
 */
import type { ToldSale, ToldSalesFile } from '../told-sales.ts';

export function toldSalesInMemory(): ToldSalesFile {
  let kept: readonly ToldSale[] = [];
  return { read: () => [...kept], write: (sales) => void (kept = sales) };
}
