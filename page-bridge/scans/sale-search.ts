/**
 * Finds whose sale a text of the page tells of. The text proves nothing: people call themselves whatever they like, and
 * several may share a name. Fansly's ledger knows who has paid what, and when.
 */
import type { FanEarningsContext } from '../../shared/fansly/fan-earnings.ts';
import { normalizedFanEarningRows } from '../../shared/fansly/earnings.ts';
import type { SaleSearchFields } from '../../shared/fansly/page-channels.ts';
import { buyerInText, parsePurchaseText } from '../../shared/fansly/purchase-text.ts';
import type { ChatIdentities } from '../chat/identities.ts';
import type { FanIdentity } from '../chat/messaging-groups.ts';
import { readPublicAccounts, type AccountNeeds } from '../chat/public-accounts.ts';
import type { FanslyClock } from '../delivery/fansly-clock.ts';
import { comparable } from '../dom/texts.ts';
import type { ReadFanBooks } from './fan-earnings.ts';

export interface SaleSearchResult {
  ok: true;
  /** Whether the ledger has the sale. It may take some minutes. Null when nobody knows. */
  isTold: boolean | null;
  /** The price is part of what somebody calls themselves, who has never paid it at that time. */
  isName: boolean;
  /** All that those have paid who may be meant. */
  books: FanEarningsContext[];
}

/** As long as the ledger's time may differ from that of the text. */
const SAME_SALE_MS = 3 * 60_000;
/** So long it is likelier that the ledger lags than that a namesake of an older chat has paid. */
const LEDGER_LAG_MS = 60_000;
const MOST_NAMESAKES = 10;
const day = 86_400_000;

interface SearchNeeds extends AccountNeeds {
  fanslyClock: Pick<FanslyClock, 'now'>;
  identities: Pick<ChatIdentities, 'all' | 'readNewest' | 'readOlder'>;
  readFanBooks: ReadFanBooks;
}

export function createSaleSearch(needs: SearchNeeds) {
  const { fanslyClock, identities, readFanBooks } = needs;

  return async ({ text, amountCents, agoMs }: SaleSearchFields): Promise<SaleSearchResult> => {
    const soldAt = fanslyClock.now() - agoMs;
    const books: FanEarningsContext[] = [];
    const asked = new Set<string>();
    let isTold = false;
    let isName = false;
    for await (const fans of findNamed(text, agoMs)) {
      for (const fan of fans) {
        if (asked.has(fan.accountId) || asked.size === MOST_NAMESAKES) continue;
        asked.add(fan.accountId);
        await lookIntoBooks(fan);
      }
      if (isTold || isName || asked.size === MOST_NAMESAKES) break;
    }
    const isKnown = isTold || (asked.size > 0 && books.length === asked.size);
    return { ok: true, isTold: isKnown ? isTold : null, isName, books };

    async function lookIntoBooks(fan: FanIdentity) {
      // One whose books can't be read leaves the others theirs.
      const read = await readFanBooks(fan).catch(() => null);
      if (!read?.context.ok) return;
      const { context, rows } = read;
      books.push(context);
      isTold ||= normalizedFanEarningRows(rows, fan.accountId).some((row) => {
        const paidAt = Date.parse(row.createdAt);
        // Fansly may sum up an hour or a day.
        const isSum = paidAt % (30 * 60_000) === 0 && row.amountCents >= amountCents;
        const isEqual = row.amountCents === amountCents && Math.abs(paidAt - soldAt) <= SAME_SALE_MS;
        return isEqual || (isSum && Math.abs(paidAt - soldAt) <= day);
      });
      const named = parsePurchaseText(fan.displayName, { detectedAt: '' });
      isName ||=
        named?.amountCents === amountCents &&
        context.payments?.some(
          (paid) => paid.amountCents >= amountCents && Math.abs(Date.parse(paid.paidAt) - soldAt) <= day,
        ) === false;
    }
  };

  /** Those whom the text may mean, the likeliest first. Each further step costs Fansly more requests. */
  async function* findNamed(text: string, agoMs: number): AsyncGenerator<FanIdentity[]> {
    const said = comparable(text);
    // It lacks the outer brackets of "(@anna)", and the last one of "Anna (@anna)".
    const buyer = comparable(buyerInText(text));
    const handle = /\(@(\S+)$/.exec(buyer)?.[1] ?? (buyer || said).split(' ')[0]!;
    const hasHandle = (fan: FanIdentity) => comparable(fan.handle) === handle;
    const isSaid = (name: string) => name !== '' && (name === buyer || `${said} `.startsWith(`${name} `));
    const isMeant = (fan: FanIdentity) =>
      fan.accountId !== '' && (hasHandle(fan) || [fan.handle, fan.displayName].map(comparable).some(isSaid));
    const known = () => [...identities.all()].filter(isMeant);

    const newest = (await identities.readNewest()).filter(isMeant);
    yield newest;
    if (newest.length > 0 && agoMs < LEDGER_LAG_MS) return;
    yield known();
    // Who has never written is asked for by the handle.
    yield (await readPublicAccounts(needs, { usernames: handle }).catch(() => [])).filter(hasHandle);
    while (await identities.readOlder()) yield known();
  }
}
