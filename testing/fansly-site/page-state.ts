/** What the site's server tells its pages, at their load and again after each change. */
import type { Creator, Look } from './creator.ts';
import type { World } from './world.ts';

export interface PageState {
  /** Null when nobody is signed in. */
  user: {
    id: string;
    username: string;
    displayName: string;
    balanceCents: number;
    rank: number;
    unread: number;
    onlineFans: string[];
  } | null;
  look: Look;
}

export const pageState = (world: World, look: Look, creator?: Creator): PageState => ({
  look: creator?.look ?? look,
  user: creator
    ? {
        id: creator.id,
        username: creator.username,
        displayName: creator.account.displayName,
        balanceCents: creator.balanceCents,
        rank: creator.rank,
        unread: world.chatsOf(creator).filter(({ unreadCount }) => unreadCount > 0).length,
        onlineFans: creator.onlineFans.map(({ displayName }) => displayName),
      }
    : null,
});
