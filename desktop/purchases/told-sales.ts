/**
 * Sales that only a text has told of, such as a tip's toast. Fansly's ledger decides about them. It may lag behind, and at
 * times it can't be asked: the page is closed, the creator signed out, Fansly wants silence, or the app ends. So they wait
 * in a file until the ledger has answered, however often the app starts meanwhile.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { z } from 'zod';
import type { Clock, Timer } from '../../shared/clock.ts';
import type { WriteRuntimeLog } from '../runtime/log.ts';
import { replacePrivateFile } from '../runtime/private-file.ts';

const toldSale = z.object({
  creatorId: z.number(),
  /** The Fansly session that told of it. No two workspaces share one. */
  session: z.string(),
  text: z.string(),
  amountCents: z.number(),
  /** By this machine's clock. */
  toldAt: z.number(),
});
export type ToldSale = z.infer<typeof toldSale>;

/** Has Fansly's ledger read. Null when it couldn't be, or nobody is known who may be meant. */
export type SearchToldSale = (sale: ToldSale, agoMs: number) => Promise<boolean | null>;

/** Where they wait. */
export interface ToldSalesFile {
  read(): ToldSale[];
  write(sales: readonly ToldSale[]): void;
}

export function toldSalesFile(userDataPath: string, log: WriteRuntimeLog): ToldSalesFile {
  const file = join(userDataPath, 'told-sales.json');
  return {
    read() {
      try {
        return z.array(toldSale).parse(JSON.parse(readFileSync(file, 'utf8')));
      } catch {
        return [];
      }
    },
    write(sales) {
      try {
        replacePrivateFile(file, JSON.stringify(sales));
      } catch (error) {
        log('purchase-ingest', `told sales can't be kept: ${(error as Error).message}`);
      }
    },
  };
}

const minute = 60_000;
/** How long after each other the ledger is read. The last one goes on. */
const PAUSES_MS = [2_000, 10_000, minute, 5 * minute, 10 * minute, 60 * minute];
/** An equal sale may be there already, and this one not yet. By then it has all. */
const LEDGER_DELAY_MS = 15 * minute;
/** What the ledger doesn't have after a day was no sale. */
const NO_SALE_MS = 24 * 60 * minute;
/** Nobody will ever answer. */
const FORGOTTEN_MS = 30 * NO_SALE_MS;

export interface ToldSales {
  add(sale: ToldSale): void;
  /** It has been booked by its number. What the fan has paid was read without it. */
  isBooked(sale: ToldSale): void;
  /** Looks for all of them at once, once. */
  finish(): Promise<void>;
}

export function createToldSales(file: ToldSalesFile, search: SearchToldSale, clock: Clock): ToldSales {
  const sales = new Set(file.read());
  /** Those that are being looked for. */
  const looking = new Map<ToldSale, Promise<void>>();
  const waiting = new Map<ToldSale, Timer>();

  async function look(sale: ToldSale, tries: number): Promise<void> {
    const isThere = await search(sale, clock.millis() - sale.toldAt).catch(() => null);
    const age = Math.abs(clock.millis() - sale.toldAt);
    const isDone = isThere === null ? age > FORGOTTEN_MS : age >= (isThere ? LEDGER_DELAY_MS : NO_SALE_MS);
    if (isDone) {
      sales.delete(sale);
      file.write([...sales]);
    } else later(sale, isThere ? LEDGER_DELAY_MS - age : (PAUSES_MS[tries] ?? PAUSES_MS.at(-1)!), tries + 1);
  }

  function lookOnce(sale: ToldSale, tries: number): Promise<void> {
    waiting.get(sale)?.cancel();
    waiting.delete(sale);
    const running = looking.get(sale) ?? look(sale, tries).finally(() => looking.delete(sale));
    looking.set(sale, running);
    return running;
  }

  function later(sale: ToldSale, delayMs: number, tries: number) {
    waiting.get(sale)?.cancel();
    waiting.set(
      sale,
      clock.after(delayMs, () => void lookOnce(sale, tries)),
    );
  }

  for (const sale of sales) later(sale, PAUSES_MS[1]!, 2);

  return {
    add(sale) {
      sales.add(sale);
      file.write([...sales]);
      void lookOnce(sale, 0);
    },
    isBooked(sale) {
      if (sales.has(sale)) later(sale, 1_000, 0);
    },
    async finish() {
      await Promise.all([...sales].map((sale) => lookOnce(sale, PAUSES_MS.length)));
    },
  };
}
