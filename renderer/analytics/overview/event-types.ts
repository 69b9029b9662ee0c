import type { Language } from '../../shell/texts/texts.tsx';

const labels: Record<string, readonly [english: string, swedish: string]> = {
  purchase: ['Purchase', 'Köp'],
  unlock: ['Media unlock', 'Medieköp'],
  media: ['Media sale', 'Medieförsäljning'],
  ppv: ['PPV purchase', 'PPV-köp'],
  media_set: ['Media set', 'Mediepaket'],
  subscription: ['Subscription', 'Prenumeration'],
  renewal: ['Renewal', 'Förnyelse'],
  tip: ['Tip', 'Dricks'],
  live: ['Live purchase', 'Liveköp'],
  locked_text: ['Locked text', 'Låst text'],
  follower: ['New follower', 'Ny följare'],
  event: ['Activity', 'Aktivitet'],
};

const otherNames: Record<string, string> = {
  media_unlock: 'unlock',
  ppv_unlock: 'ppv',
  media_sets: 'media_set',
  set_unlock: 'media_set',
  subscriptions: 'subscription',
  sub: 'subscription',
  renewals: 'renewal',
  tips: 'tip',
  lives: 'live',
  lockedtext: 'locked_text',
  text_unlock: 'locked_text',
  locked_text_unlock: 'locked_text',
  follow: 'follower',
};

/** What an event is called on screen; a type that we don't know goes by its own name. */
export function eventTypeLabel(type: string | null | undefined, language: Language = 'en'): string {
  const key = (type || 'event').trim().toLowerCase().replaceAll('-', '_');
  const label = labels[otherNames[key] ?? key];
  if (label) return label[language === 'sv' ? 1 : 0];
  const words = key.replaceAll('_', ' ');
  return words.charAt(0).toUpperCase() + words.slice(1);
}
