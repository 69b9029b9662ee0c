import type { CreatorWithStats } from '../../../../shared/creators.ts';
import type { FanslyAccount } from '../../../../shared/fansly/account.ts';
import { isSameHandle } from '../../../../shared/fansly/handles.ts';
import { creatorSets } from '../../../shell/state/creator-sets.ts';
import type { Texts } from '../../../shell/texts/texts.tsx';

interface Linking {
  account: FanslyAccount;
  /** Null for a new creator. */
  creator: CreatorWithStats | null;
  creators: CreatorWithStats[];
  /** The user has been asked about this account, and has it linked all the same. */
  isMeant: boolean;
}

/** Why the account that is signed in shouldn't become the creator's; empty when it may. */
export function accountFault({ account, creator, creators, isMeant }: Linking, { say }: Texts): string {
  const owner = creatorSets(creators).working.find(
    (other) => other.id !== creator?.id && hasAccount(other, account),
  );
  if (owner) {
    const name = owner.display_name || owner.handle;
    return say(
      `This Fansly account belongs to ${name}. Sign in with another account, or pause ${name} first.`,
      `Det här Fansly-kontot hör till ${name}. Logga in med ett annat konto, eller pausa ${name} först.`,
    );
  }
  const isUnknown = !creator?.account_id && !account.username;
  if (!creator || isMeant || isUnknown || hasAccount(creator, account)) return '';
  const name = creator.display_name || creator.handle;
  const signedIn = `@${account.username || account.id}`;
  return say(
    `${name} is linked with ${creator.handle}, and this is ${signedIn}. Sign in with another account, or finish again to link her with ${signedIn} from now on.`,
    `${name} är kopplad till ${creator.handle}, och det här är ${signedIn}. Logga in med ett annat konto, eller slutför igen för att koppla henne till ${signedIn} från och med nu.`,
  );
}

/** Who was linked before accounts were kept has the one that bears her name. */
const hasAccount = ({ account_id, handle }: CreatorWithStats, { id, username }: FanslyAccount) =>
  account_id ? account_id === id : isSameHandle(handle, username);
