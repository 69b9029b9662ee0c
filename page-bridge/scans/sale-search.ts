/**
 * Finds whose sale a text of the page tells of. The text proves nothing: people call themselves whatever they like, and
 * several may share a name. Fansly's ledger knows who has paid what, and when.
 */
import type { FanEarningsContext } from '../../shared/fansly/fan-earnings.ts';
import { normalizedFanEarningRows } from '../../shared/fansly/earnings.ts';
import type { SaleSearchFields } from '../../shared/fansly/page-channels.ts';
import { parsePurchaseText } from '../../shared/fansly/purchase-text.ts';
import { firstText, recordsOf } from '../../shared/fansly/records.ts';
import type { ChatIdentities } from '../chat/identities.ts';
import type { FanIdentity } from '../chat/messaging-groups.ts';
import type { PageContext } from '../context.ts';
import type { FanslyClock } from '../delivery/fansly-clock.ts';
import { comparable } from '../dom/texts.ts';
import type { Gateway } from '../gateway/gateway.ts';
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
const MOST_NAMESAKES = 10;
const day = 86_400_000;

interface SearchNeeds extends Pick<PageContext, 'site'> {
  fanslyClock: Pick<FanslyClock, 'now'>;
  gateway: Pick<Gateway, 'dovraFanslyFetch'>;
  identities: Pick<ChatIdentities, 'all' | 'readNewest'>;
  readFanBooks: ReadFanBooks;
}

export function createSaleSearch({ fanslyClock, site, gateway, identities, readFanBooks }: SearchNeeds) {
  return async ({ text, amountCents, agoMs }: SaleSearchFields): Promise<SaleSearchResult> => {
    const soldAt = fanslyClock.now() - agoMs;
    const books: FanEarningsContext[] = [];
    const fans = await findNamed(text);
    let isTold = false;
    let isName = false;
    for (const fan of fans) {
      // One whose books can't be read leaves the others theirs.
      const read = await readFanBooks(fan).catch(() => null);
      if (!read?.context.ok) continue;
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
    const isKnown = isTold || (fans.length > 0 && books.length === fans.length);
    return { ok: true, isTold: isKnown ? isTold : null, isName, books };
  };

  /** Those whose name the text begins with. Who has never written is asked for by the handle. */
  async function findNamed(
    text: string,
  ): Promise<Pick<FanIdentity, 'accountId' | 'groupId' | 'handle' | 'displayName' | 'avatarUrl'>[]> {
    const said = comparable(text);
    const isMeant = ({ handle, displayName, accountId }: FanIdentity) =>
      accountId !== '' &&
      [handle, displayName].map(comparable).some((name) => name !== '' && `${said} `.startsWith(`${name} `));
    const find = () => [...identities.all()].filter(isMeant).slice(0, MOST_NAMESAKES);
    await identities.readNewest();
    const known = find();
    if (known.length > 0) return known;
    const handle = said.split(' ')[0]!;
    const address = `${site.apiOrigin}/api/v1/account?usernames=${encodeURIComponent(handle)}&ngsw-bypass=true`;
    const response = await gateway.dovraFanslyFetch(address, { credentials: 'omit' });
    const answer = response.ok ? ((await response.json()) as { response?: unknown }) : {};
    return recordsOf(answer.response)
      .filter(({ username }) => comparable(firstText(username)) === handle)
      .map(({ id, username, displayName }) => ({
        accountId: firstText(id),
        groupId: '',
        handle: firstText(username),
        displayName: firstText(displayName, username),
        avatarUrl: '',
      }));
  }
}
