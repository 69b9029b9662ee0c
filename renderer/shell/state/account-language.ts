import type { PublicUser } from '../../../shared/accounts.ts';
import type { Clock } from '../../../shared/clock.ts';
import type { DesktopBridge } from '../../../shared/desktop-bridge.ts';
import { readObject, type Service } from '../data/service.ts';
import { isLanguage, type Language } from '../texts/texts.tsx';
import type { Preferences } from './preferences.ts';
import type { Session } from './session.ts';

const retryAfter = 60_000;

/**
 * Keeps the window's and the account's language the same. A window that had none yet takes the account's; afterwards the
 * window's choice is stored on the account. While the cloud is away this device keeps it, also over a restart.
 */
export function keepAccountLanguage({
  service,
  session,
  preferences,
  bridge,
  clock,
}: {
  service: Service;
  session: Session;
  preferences: Preferences;
  bridge: Pick<DesktopBridge, 'getFeaturePreferences' | 'setFeaturePreferences'>;
  clock: Clock;
}) {
  let undecided = preferences.startedWithoutLanguage;
  let storing = false;
  let compared = '';
  /** What the account doesn't know yet, by its address. */
  let unstored: Record<string, Language> = {};
  let isKnown = !bridge.getFeaturePreferences;
  void bridge.getFeaturePreferences?.().then(
    ({ unstoredLanguages = {} }) => know({ ...unstoredLanguages, ...unstored }),
    () => know(unstored),
  );
  function know(languages: Record<string, Language>) {
    unstored = languages;
    isKnown = true;
    compare();
  }

  /** The window speaks the language of whoever signs in. */
  function adopt({ email, preferredLanguage }: PublicUser) {
    const language = unstored[email] ?? preferredLanguage;
    if (isLanguage(language)) preferences.setLanguage(language);
  }

  function compare() {
    const { auth } = session.state.getState();
    // A choice made while another is being stored is compared once that has ended, so the last one wins.
    if (storing || !isKnown || !auth.ready || !auth.authenticated || !auth.user) return;
    const { id, preferredLanguage: account } = auth.user;
    if (undecided) {
      undecided = false;
      adopt(auth.user);
    }
    const { language } = preferences.state.getState();
    // A refused update is not tried again until one of the two languages changes.
    const pair = `${id} ${account} ${language}`;
    if (pair === compared) return;
    compared = pair;
    if (account !== language) void store(auth.user, language);
  }

  async function store({ email }: PublicUser, preferredLanguage: Language) {
    storing = true;
    const response = await service
      .send('/api/auth/language', { method: 'PATCH', body: { preferredLanguage } })
      .catch(() => null);
    const { user } = response?.ok ? await readObject(response) : {};
    storing = false;
    const isOutage = !response || response.status >= 500;
    remember(email, isOutage ? preferredLanguage : undefined);
    if (isOutage) {
      clock.after(retryAfter, () => {
        compared = '';
        compare();
      });
    }
    if (user && session.state.getState().auth.authenticated) session.merge({ user: user as PublicUser });
    else compare();
  }

  function remember(email: string, language: Language | undefined) {
    if (unstored[email] === language) return;
    unstored = { ...unstored };
    if (language) unstored[email] = language;
    else delete unstored[email];
    void bridge.setFeaturePreferences?.({ unstoredLanguages: unstored }).catch(() => undefined);
  }

  session.state.subscribe(compare);
  preferences.state.subscribe(compare);
  return { adopt };
}
