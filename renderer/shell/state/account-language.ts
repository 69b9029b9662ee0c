import { readObject, type Service } from '../data/service.ts';
import type { PublicUser } from '../../../shared/accounts.ts';
import type { Preferences } from './preferences.ts';
import type { Session } from './session.ts';
import { isLanguage } from '../texts/texts.tsx';

/**
 * Keeps the window's and the account's language the same. A window that had none yet takes the account's;
 * afterwards the window's choice is stored on the account.
 */
export function keepAccountLanguage(service: Service, session: Session, preferences: Preferences) {
  let adopt = preferences.startedWithoutLanguage;
  let storing = false;
  let compared = '';

  const compare = () => {
    const { auth } = session.state.getState();
    // A choice made while another is being stored is compared once that has ended, so the last one wins.
    if (storing || !auth.ready || !auth.authenticated || !auth.user) return;
    const account = auth.user.preferredLanguage;
    if (adopt) {
      adopt = false;
      if (isLanguage(account)) preferences.setLanguage(account);
    }
    const { language } = preferences.state.getState();
    // A refused update is not tried again until one of the two languages changes.
    const pair = `${auth.user.id} ${account} ${language}`;
    if (pair === compared) return;
    compared = pair;
    if (account !== language) void store(language);
  };

  async function store(preferredLanguage: string) {
    storing = true;
    const response = await service
      .send('/api/auth/language', { method: 'PATCH', body: { preferredLanguage } })
      .catch(() => null);
    const { user } = response?.ok ? await readObject(response) : {};
    storing = false;
    if (user && session.state.getState().auth.authenticated) session.merge({ user: user as PublicUser });
    else compare();
  }

  session.state.subscribe(compare);
  preferences.state.subscribe(compare);
}
