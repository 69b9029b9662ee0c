/*
 * Tells which part of Fansly an address belongs to, working from one ordered list of destinations.
 * An address is reduced to its path and tested against the patterns in an order of its own, in
 * which the creator dashboard comes last. When no pattern fits, the id that was chosen last
 * decides, and after that the first destination in the list. The list is built once at load and is
 * readonly by type, so the menu order and the order of testing can't drift apart while the window
 * runs.
 */
import { fanslySite } from '../../../shared/fansly/site.ts';
import {
  IconAddressBook,
  IconBell,
  IconBookmark,
  IconCalendar,
  IconChartBar,
  IconCurrencyDollar,
  IconGift,
  IconHome,
  IconLayoutDashboard,
  IconLink,
  IconList,
  IconMessage,
  IconPhoto,
  IconSettings,
  IconUser,
  type Icon,
} from '../../shell/ui/icons.ts';

export interface FanslySection {
  /**
   * Must be unique: the last choice is looked up by it, and the order of testing depends on there
   * being a "creator-dashboard".
   */
  id: string;
  /**
   * Told apart by position alone, so English has to stay first.
   */
  label: readonly [english: string, swedish: string];
  Icon: Icon;
  /**
   * Starts with a slash and is matched by the section's own pattern. Change the two together, or
   * the section's own page would no longer be recognised as its own.
   */
  path: string;
  /** Recognises the paths that belong to it. */
  pattern: RegExp;
  /** By which a link or button in the page is found that leads there. */
  keywords: string[];
}

/**
 * The segments are pieces of a regular expression, so "/messages?" takes both "/message" and
 * "/messages". What follows has to be a slash or the end: "/lists/7" fits "/lists", but
 * "/listsold" doesn't. Nothing ties the match to the start of the path, so "/en/home" counts as
 * "/home" too.
 */
const at = (...segments: string[]) => new RegExp(`(${segments.join('|')})(/|$)`, 'i');

/** The parts of Fansly that the window leads to, in the order of its menu. */
export const fanslyDestinations: readonly FanslySection[] = [
  {
    id: 'home',
    label: ['Homepage', 'Startsida'],
    Icon: IconHome,
    path: '/home',
    pattern: at('/home'),
    keywords: ['home', 'homepage', 'startsida'],
  },
  {
    id: 'messages',
    label: ['Messages', 'Meddelanden'],
    Icon: IconMessage,
    path: '/messages',
    pattern: at('/messages?', '/chats?', '/inbox'),
    keywords: ['messages', 'inbox', 'chat', 'meddelanden'],
  },
  {
    id: 'profile',
    label: ['Profile', 'Profil'],
    Icon: IconUser,
    path: '/posts',
    pattern: at('/posts'),
    keywords: ['profile', 'posts', 'profil'],
  },
  {
    id: 'subscriptions',
    label: ['Subscriptions', 'Prenumerationer'],
    Icon: IconAddressBook,
    path: '/subscriptions',
    pattern: at('/subscriptions?'),
    keywords: ['subscriptions', 'subscription', 'prenumerationer'],
  },
  {
    id: 'media-vault',
    label: ['Media Vault', 'Mediavalv'],
    Icon: IconPhoto,
    path: '/creator/vault',
    pattern: at('/creator/vault'),
    keywords: ['media vault', 'vault'],
  },
  {
    id: 'scheduled-posts',
    label: ['Scheduled Posts', 'Schemalagda inlägg'],
    Icon: IconCalendar,
    path: '/scheduled',
    pattern: at('/scheduled'),
    keywords: ['scheduled posts', 'scheduled', 'schemalagda'],
  },
  {
    id: 'lists',
    label: ['Lists', 'Listor'],
    Icon: IconList,
    path: '/lists',
    pattern: at('/lists'),
    keywords: ['lists', 'listor'],
  },
  {
    id: 'bookmarks',
    label: ['Bookmarks', 'Bokmärken'],
    Icon: IconBookmark,
    path: '/bookmarks',
    pattern: at('/bookmarks?'),
    keywords: ['bookmarks', 'bokmärken'],
  },
  {
    id: 'notifications',
    label: ['Notifications', 'Notiser'],
    Icon: IconBell,
    path: '/notifications',
    pattern: at('/notifications?'),
    keywords: ['notifications', 'notiser'],
  },
  {
    id: 'creator-dashboard',
    label: ['Creator Dashboard', 'Kreatörspanel'],
    Icon: IconLayoutDashboard,
    path: '/creator',
    pattern: at('/creator', '/dashboard'),
    keywords: ['creator dashboard', 'dashboard'],
  },
  {
    id: 'earning-statistics',
    label: ['Earning Statistics', 'Intäktsstatistik'],
    Icon: IconCurrencyDollar,
    path: '/creator/earnings/statistics',
    pattern: at('/creator/earnings/statistics'),
    keywords: ['earning statistics', 'earnings', 'intäktsstatistik'],
  },
  {
    id: 'profile-statistics',
    label: ['Profile Statistics', 'Profilstatistik'],
    Icon: IconChartBar,
    path: '/creator/profilestats',
    pattern: at('/creator/profilestats'),
    keywords: ['profile statistics', 'profilstatistik', 'statistics'],
  },
  {
    id: 'tracking-links',
    label: ['Tracking Links', 'Spårningslänkar'],
    Icon: IconLink,
    path: '/creator/trackinglinks',
    pattern: at('/creator/trackinglinks'),
    keywords: ['tracking links', 'tracking'],
  },
  {
    id: 'referrals',
    label: ['Referrals', 'Värvningar'],
    Icon: IconGift,
    path: '/affiliates',
    pattern: at('/affiliates'),
    keywords: ['referrals', 'affiliates'],
  },
  {
    id: 'settings',
    label: ['Settings', 'Inställningar'],
    Icon: IconSettings,
    path: '/settings',
    pattern: at('/settings'),
    keywords: ['settings', 'inställningar'],
  },
];

/** Every page of a creator's own lies under its path, so it counts last. */
const lastResort = fanslyDestinations.find(({ id }) => id === 'creator-dashboard')!;
/**
 * The dashboard's "/creator" also matches "/creator/earnings/statistics", which stands after it in
 * the menu. Tested in menu order, that page would be taken for the dashboard.
 */
const inOrderOfTest = [...fanslyDestinations.filter((section) => section !== lastResort), lastResort];

/**
 * Stands in for a missing address, which therefore counts as the homepage and not as the last
 * choice.
 */
export const startAddress = `${fanslySite.webOrigin}/home`;

/** The section that an address lies in, else the one that was chosen last. */
export function currentFanslySection(address: string | undefined, lastChosen: string): FanslySection {
  // An empty address is replaced as well as an undefined one. URL.parse answers null for text that
  // is no address, where the URL constructor would throw, and the path is undefined then.
  const path = URL.parse(address || startAddress)?.pathname;
  // "/creator/vault/3" gives the media vault and "/creator/other" the dashboard. "/somebody" fits
  // no pattern and gives the last choice, or the homepage if that id is unknown.
  return (
    inOrderOfTest.find(({ pattern }) => path !== undefined && pattern.test(path)) ??
    fanslyDestinations.find(({ id }) => id === lastChosen) ??
    fanslyDestinations[0]!
  );
}
