/**
 * Which account at Fansly each session is signed in to. Its token may say so. Where it doesn't, Fansly is asked once for
 * each sign-in, in one of the session's own pages: in a chat of two, whoever isn't the fan is the creator. What nobody
 * tells stays unknown, and nobody waits for it long.
 */
import type { Clock } from '../../shared/clock.ts';
import { accountIdInToken, isAccountId } from '../../shared/fansly/account.ts';
import { creatorInGroups, creatorInMessages, firstChatIn } from '../../shared/fansly/chat-owner.ts';
import { recordOf } from '../../shared/fansly/records.ts';
import type { FanslySite } from '../../shared/fansly/site.ts';
import type { Page, Platform } from '../platform/platform.ts';
import type { ApiHeaders } from './keeper.ts';
import { soon } from './soon.ts';

/** Fansly may be out of reach, or the page may have gone on to another address. */
const RETRY_MS = 10_000;
/** A page may never answer. */
const GIVE_UP_MS = 60_000;
/** Who has never written to anybody may do so. */
const UNTOLD_MS = 10 * 60_000;

interface SignIn {
  token: string;
  /** Empty while unknown. */
  accountId: string;
  /** The first question, for as long as it's worth waiting for. */
  first?: Promise<string> | undefined;
  askAgainAt: number;
}

export interface SignIns {
  /** Empty when nobody is signed in or nobody tells. */
  accountIn(session: string): string | Promise<string>;
  /** The session's pages sign their requests with that; empty when nobody is signed in. Answers whether it is news. */
  heardToken(session: string, token: string): boolean;
  sessions(): Iterable<string>;
}

interface SignInOptions {
  platform: Pick<Platform, 'on' | 'pages'>;
  site: FanslySite;
  /** The headers with which the session's own pages sign their requests. */
  apiHeaders: (session: string) => ApiHeaders | undefined;
  /** Hears when it has become known after all. */
  onLearned: (session: string) => void;
  clock: Pick<Clock, 'millis' | 'after'>;
}

export function createSignIns(options: SignInOptions): SignIns {
  const { platform, site, apiHeaders, onLearned, clock } = options;
  const signIns = new Map<string, SignIn>();
  /** By token: a sign-in may move to another session, and comes back after a look at the sign-in page. */
  const known = new Map<string, SignIn>();

  function learn(signIn: SignIn, accountId: string) {
    if (signIn.accountId === accountId) return;
    signIn.accountId = accountId;
    for (const [session, other] of signIns) if (other === signIn) onLearned(session);
  }

  async function ask(session: string, signIn: SignIn): Promise<string> {
    signIn.askAgainAt = clock.millis() + GIVE_UP_MS;
    try {
      const page = platform
        .pages()
        .find(({ partition, url }) => partition?.name === session && url.startsWith(site.webOrigin));
      if (!page) throw new Error('no page');
      const read = (path: string) => readApi(page, site.apiOrigin + path, headersOf(session, signIn));
      const groups = await read('/api/v1/messaging/groups?limit=50&offset=0&ngsw-bypass=true');
      const chat = firstChatIn(groups);
      const accountId =
        creatorInGroups(groups) ||
        // Every fan may have written last.
        (chat &&
          creatorInMessages(await read(`/api/v1/message?groupId=${chat.groupId}&limit=25`), chat.fanId));
      if (accountId) learn(signIn, accountId);
      signIn.askAgainAt = clock.millis() + UNTOLD_MS;
    } catch {
      signIn.askAgainAt = clock.millis() + RETRY_MS;
    }
    return signIn.accountId;
  }

  const headersOf = (session: string, { token }: SignIn): ApiHeaders => {
    const caught = apiHeaders(session);
    return caught?.authorization === token ? caught : { authorization: token };
  };

  /** An answer that some pages get, and that tells it at once. */
  platform.on('page-created', ({ page }) => {
    const session = page.partition?.name;
    if (!session) return;
    page.observeNetwork({
      maxBytes: 1_000_000,
      wants: ({ url, status }) => status === 200 && url.startsWith(`${site.apiOrigin}/api/v1/account/me`),
      response(_response, body) {
        const { id } = recordOf(recordOf(recordOf(JSON.parse(body)).response).account);
        const signIn = signIns.get(session);
        if (signIn && isAccountId(id)) learn(signIn, id);
      },
    });
  });

  return {
    accountIn(session) {
      const signIn = signIns.get(session);
      if (!signIn) return '';
      if (signIn.accountId || signIn.first) return signIn.accountId || signIn.first!;
      if (clock.millis() < signIn.askAgainAt) return '';
      const isFirst = signIn.askAgainAt === 0;
      const asked = ask(session, signIn);
      if (!isFirst) return '';
      signIn.first = soon(asked, clock, () => signIn.accountId).finally(() => (signIn.first = undefined));
      return signIn.first;
    },
    heardToken(session, token) {
      if ((signIns.get(session)?.token ?? '') === token) return false;
      if (!token) signIns.delete(session);
      else {
        const signIn = known.get(token) ?? { token, accountId: accountIdInToken(token), askAgainAt: 0 };
        known.set(token, signIn);
        signIns.set(session, signIn);
      }
      return true;
    },
    sessions: () => signIns.keys(),
  };
}

/** Asks in the page, as if that asked itself. */
async function readApi(page: Page, address: string, headers: ApiHeaders): Promise<unknown> {
  const request = JSON.stringify({
    credentials: 'include',
    headers: { Accept: 'application/json', ...headers },
  });
  const script = `fetch(${JSON.stringify(address)}, ${request}).then((answer) => {
    if (!answer.ok) throw new Error('fansly_account_' + answer.status);
    return answer.text();
  })`;
  return JSON.parse(await page.run<string>(script));
}
