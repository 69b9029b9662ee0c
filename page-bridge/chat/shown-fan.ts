/**
 * The site draws a chat up to seconds after its address has changed. Until then the chat before stands there, and its
 * composer writes to its own fan. Pages name a fan in several ways or not at all, so only what speaks for somebody else
 * counts.
 */
import { comparable } from '../dom/texts.ts';
import { chatHeader } from '../readers/chat.ts';
import { viewPage } from '../readers/page-view.ts';
import type { ChatIdentities } from './identities.ts';
import type { FanIdentity } from './messaging-groups.ts';
import { headerProfileLink } from './profile-link.ts';

type Fan = Pick<FanIdentity, 'accountId' | 'handle' | 'displayName'>;

interface Sight {
  document: Document;
  identities: Pick<ChatIdentities, 'all' | 'get'>;
}

/** Dots at its end are those of the sentence. */
const HANDLE = /@[\w.-]*[\w-]/;

/** Whether the composer, which says `invitation`, or the header names somebody else than the chat's fan. */
export function showsAnotherFan(
  { document, identities }: Sight,
  chat: Pick<FanIdentity, 'groupId' | 'handle'>,
  invitation: string,
): boolean {
  const known = identities.get(chat.groupId);
  const fan: Fan = { accountId: '', displayName: '', ...known, handle: known?.handle || chat.handle };
  const others = [...identities.all()].filter(({ accountId }) => accountId !== fan.accountId);
  const isAnother = (named: Fan[]) => named.length > 0 && !named.includes(fan);

  const linked = headerProfileLink(document)?.accountId;
  if (others.some(({ accountId }) => accountId === linked)) return true;
  const inComposer = whoIsNamed([fan, ...others], invitation.replace(/^.*?\bmessage\s+/i, ''));
  if (isAnother(inComposer)) return true;
  const hasHandle = HANDLE.test(invitation);
  if (linked === fan.accountId || (hasHandle && inComposer.length === 1)) return false;
  // The fan before may be one whom this page has never heard of.
  if (hasHandle && inComposer.length === 0 && fan.handle !== '') return true;
  return isAnother(whoIsNamed([fan, ...others], chatHeader(viewPage(document))));
}

/** Whom a text may mean. A handle is one fan's alone; several may bear one name. */
function whoIsNamed(fans: Fan[], text: string): Fan[] {
  const handle = comparable(HANDLE.exec(text)?.[0]);
  const holders = fans.filter((fan) => handle !== '' && comparable(fan.handle) === handle);
  if (holders.length > 0) return holders;
  const name = comparable(text.replace(/[.…\s]+$/, ''));
  const namesOf = (fan: Fan) => [fan.handle, fan.displayName, fan.accountId, `user${fan.accountId}`];
  return fans.filter((fan) => name !== '' && namesOf(fan).map(comparable).includes(name));
}
