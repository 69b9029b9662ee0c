import { createStore, type StoreApi } from 'zustand/vanilla';
import type { CreatorWithStats } from '../../../shared/creators.ts';
import type { AppWindow } from '../../shell/app-window.ts';
import { creatorSets } from '../../shell/state/creator-sets.ts';
import type { OpenChat } from '../scripts/chat-scripts.ts';
import { readOpenChat } from './open-chat.ts';
import type { FanslyPages } from './pages.ts';

export interface Front {
  /** Whose page is in front; 0 without one, also when somebody asked for a creator whose page isn't open. */
  creatorId: number;
  /** The chat that is open in it. The same object for as long as nothing about it changes. */
  chat: OpenChat | null;
}

/**
 * The creator's page in front, and the chat in it: worked out here, and nowhere else. Only a person changes whose page
 * it is. When that creator goes, the next one stays too.
 */
export function createFront({ navigation, workspace }: AppWindow, pages: FanslyPages): StoreApi<Front> {
  const hosted = hostedCreators(workspace);
  const whoIsNext = (shown: number): number => {
    const { activeCreatorId, lastCreatorId, asksForPage } = navigation.state.getState();
    const wanted = Number(activeCreatorId);
    const open = hosted().map(({ id }) => id);
    if (open.includes(wanted)) return wanted;
    if (asksForPage && wanted !== shown) return 0;
    return [Number(lastCreatorId), shown].find((id) => open.includes(id)) ?? open[0] ?? 0;
  };
  const read = (shown: number): Front => {
    const creatorId = whoIsNext(shown);
    return { creatorId, chat: readOpenChat(creatorId, pages.states.getState()[creatorId]) };
  };
  const front = createStore(() => read(0));
  const follow = () => {
    const shown = front.getState();
    const { creatorId, chat } = read(shown.creatorId);
    const isSame = JSON.stringify(chat) === JSON.stringify(shown.chat);
    if (creatorId !== shown.creatorId || !isSame)
      front.setState({ creatorId, chat: isSame ? shown.chat : chat });
  };
  for (const state of [navigation.state, workspace.creators.state, pages.states]) state.subscribe(follow);
  return front;
}

/** The creators whose pages are open. Sorted out again only when the list has changed. */
export function hostedCreators({
  creators,
}: Pick<AppWindow['workspace'], 'creators'>): () => CreatorWithStats[] {
  let list: CreatorWithStats[] | undefined;
  let visible: CreatorWithStats[] = [];
  return () => {
    const { value } = creators.state.getState();
    if (value !== list) visible = creatorSets((list = value)).visible;
    return visible;
  };
}
