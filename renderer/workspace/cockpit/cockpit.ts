/*
 * Holds the state and actions of the browser cockpit. One store keeps the view, the open fan and
 * the texts being written, while three resources hold the fans, the inbox and the dashboard of the
 * active creator. start() loads these and then follows both the navigation and the search text.
 * Actions read the store, wait for the service and write back, and since the user may have moved
 * on meanwhile, most check first that their answer still matters.
 */
import { createStore, type StoreApi } from 'zustand/vanilla';
import type { Timer } from '../../../shared/clock.ts';
import type { DashboardPayload } from '../../../shared/dashboard.ts';
import { fanslySite } from '../../../shared/fansly/site.ts';
import type { ScriptRow } from '../../../shared/scripts.ts';
import type { AppWindow } from '../../shell/app-window.ts';
import { fetchAllPages } from '../../shell/data/pages.ts';
import { createResource, type Resource } from '../../shell/data/resource.ts';
import { act, messageOf, readObject, textOr } from '../../shell/data/service.ts';
import { fillFanName } from '../scripts/fan-name.ts';
import { type FanListRow, type FanNote, type FanRecord } from './records.ts';

const SEARCH_DELAY_MS = 180;
/**
 * Applied when a saved note is put on top; a fan from the service is stored with as many notes as
 * it brings.
 */
const MOST_NOTES = 20;

export interface CockpitState {
  view: 'dashboard' | 'messages';
  fan: FanRecord | null;
  search: string;
  note: string;
  reply: string;
  /** How the last draft went. */
  draftStatus: string;
  /** What an action failed with. */
  error: string;
  linkOpen: boolean;
}

/** The CRM in a plain browser, beside an extension that reports the Fansly chats of its tabs. */
export interface Cockpit {
  state: StoreApi<CockpitState>;
  fans: Resource<FanListRow[]>;
  inbox: Resource<FanListRow[]>;
  dashboard: Resource<DashboardPayload | null>;
  openFanDetail(fan: Pick<FanListRow, 'id'>): Promise<void>;
  saveFanNote(): Promise<void>;
  sendFanDraftToFansly(): Promise<void>;
  copyScriptForFan(script: ScriptRow): Promise<void>;
  copyReplyDraft(): Promise<void>;
  openCreatorProfile(): void;
  /** The service pushes a fan's new state. */
  hearFan(fan: unknown): void;
  start(): () => void;
}

export function createCockpit({ service, cache, navigation, workspace, environment }: AppWindow): Cockpit {
  const { clock } = environment;
  const state = createStore<CockpitState>(() => ({
    view: 'dashboard',
    fan: null,
    search: '',
    note: '',
    reply: '',
    draftStatus: '',
    error: '',
    linkOpen: false,
  }));
  const fans = createResource<FanListRow[]>(service, cache, []);
  const inbox = createResource<FanListRow[]>(service, cache, []);
  const dashboard = createResource<DashboardPayload | null>(service, cache, null);
  // Read anew at each call, so an address built after a change of creator carries the new id.
  const scope = () => encodeURIComponent(navigation.state.getState().activeCreatorId);
  /** Answers about a fan who is no longer open change nothing. */
  const isOpen = (fan: FanRecord) => state.getState().fan?.id === fan.id;
  // The fan asked for last, or 0 for none. If fan 4 is asked for and then fan 5, a late answer
  // about 4 no longer matches and is dropped.
  let wantedFan = 0;

  function loadScope() {
    void fans.load(`/api/fans?creatorId=${scope()}`);
    void inbox.load(`/api/inbox?creatorId=${scope()}`);
    void dashboard.load(`/api/dashboard?creatorId=${scope()}`);
  }

  // The result goes into the same resource as the full list, so whoever shows the fans needs no
  // second source. An answer without a payload leaves the list as it was.
  async function searchFans(text: string) {
    const address = `/api/fans?creatorId=${scope()}&q=${encodeURIComponent(text)}`;
    const { payload } = await fetchAllPages<FanListRow>(service, address);
    // Answers may overtake each other; the newest text's counts.
    if (payload && state.getState().search === text) fans.set(payload);
  }

  // The subscription hears every change of the store, also a keystroke in the note. Comparing with
  // the last text keeps those from restarting the delay. The returned function also cancels a
  // timer still waiting, so no search starts after the stop.
  function followSearch(): () => void {
    let waiting: Timer | undefined;
    let last = '';
    const stop = state.subscribe(({ search }) => {
      if (search === last) return;
      last = search;
      waiting?.cancel();
      if (search.trim()) {
        // A failed search keeps the list already shown and must not end as an unhandled rejection.
        waiting = clock.after(SEARCH_DELAY_MS, () => void searchFans(search).catch(() => undefined));
      }
    });
    return () => {
      waiting?.cancel();
      stop();
    };
  }

  return {
    state,
    fans,
    inbox,
    dashboard,
    // The fan shown before stays until the new one has arrived, and remains if the request fails.
    async openFanDetail({ id }) {
      wantedFan = id;
      state.setState({ draftStatus: '', error: '' });
      try {
        const options = { method: 'GET' } as const;
        const fan = await act<FanRecord>(service, `/api/fans/${id}`, options, 'Could not open this fan');
        if (wantedFan === id) state.setState({ fan });
      } catch (error) {
        if (wantedFan === id) state.setState({ error: messageOf(error, 'Could not open this fan') });
      }
    },
    async saveFanNote() {
      // Both are taken before the request, so the answer can be matched to the fan that the note
      // was written for.
      const { fan, note } = state.getState();
      if (!fan || !note.trim()) return;
      state.setState({ error: '' });
      try {
        const path = `/api/fans/${fan.id}/notes`;
        const options = { method: 'POST', body: { body: note } } as const;
        const answer = await act<{ note?: FanNote }>(service, path, options, 'Could not save note');
        if (!isOpen(fan)) return;
        // Read again after the wait, because hearFan may have replaced the fan; building on the
        // earlier copy would undo that push.
        const shown = state.getState().fan!;
        // The service may have pushed the fan with the new note already.
        const others = shown.notes.filter(({ id }) => id !== answer.note?.id);
        const notes = answer.note ? [answer.note, ...others] : others;
        // With 20 notes already there, the new one goes first and the last drops out. The field is
        // emptied only here, so a refused note can be mended and sent again.
        state.setState({ fan: { ...shown, notes: notes.slice(0, MOST_NOTES) }, note: '' });
      } catch (error) {
        state.setState({ error: messageOf(error, 'Could not save note') });
      }
    },
    async sendFanDraftToFansly() {
      const { fan, reply } = state.getState();
      if (!fan || !reply.trim()) return;
      const failure = 'Could not reach the open Fansly chat.';
      state.setState({ draftStatus: 'Sending draft to the open Fansly tab...' });
      // Shows an outcome only while the same fan is open; a status about one fan must not appear
      // beside another.
      const tell = (change: Partial<CockpitState>) => isOpen(fan) && state.setState(change);
      try {
        const response = await service.send(`/api/fans/${fan.id}/draft`, {
          method: 'POST',
          body: { body: reply },
        });
        const answer = await readObject(response);
        // The service's own reason is preferred, with the general failure as the fallback. The
        // reply is left in its field.
        if (!response.ok) return void tell({ draftStatus: textOr(answer.error, failure) });
        tell({
          reply: '',
          fan: (answer.fan as FanRecord | undefined) ?? fan,
          draftStatus: 'Draft placed in Fansly. Press Send in Fansly to publish it.',
        });
      } catch {
        tell({ draftStatus: failure });
      }
    },
    async copyScriptForFan({ body }) {
      const { fan } = state.getState();
      const named = fan ? { name: fan.display_name ?? '', handle: fan.handle ?? '' } : {};
      await navigator.clipboard.writeText(fillFanName(body, named));
    },
    // The reply is cleared only after the clipboard has taken it; if the write rejects, the text
    // is still there.
    async copyReplyDraft() {
      const { fan, reply } = state.getState();
      if (!fan || !reply.trim()) return;
      await navigator.clipboard.writeText(reply);
      state.setState({ reply: '' });
    },
    openCreatorProfile() {
      const { activeCreatorId } = navigation.state.getState();
      const creators = workspace.creators.state.getState().value;
      const creator = creators.find(({ id }) => String(id) === activeCreatorId);
      const address = (creator as { profile_url?: string } | undefined)?.profile_url ?? '';
      // URL.parse gives null for an empty or malformed address, which fails the comparison just as
      // http: does. In those cases the Fansly start page opens instead.
      const isSafe = URL.parse(address)?.protocol === 'https:';
      window.open(isSafe ? address : `${fanslySite.webOrigin}/`, '_blank', 'noopener,noreferrer');
    },
    // A push about another fan does not touch the open one, but the inbox is loaded again either
    // way.
    hearFan(pushed) {
      const fan = pushed as FanRecord | undefined;
      if (fan?.id && state.getState().fan?.id === fan.id) state.setState({ fan });
      void inbox.load(`/api/inbox?creatorId=${scope()}`);
    },
    // Call it once for each period of use and keep the function it returns, which ends both
    // subscriptions.
    start() {
      let followed = scope();
      loadScope();
      const stops = [
        navigation.state.subscribe(() => {
          // The navigation store may change without a new creator, and that must not wipe a
          // half-written reply.
          if (scope() === followed) return;
          followed = scope();
          // Disowns a fan request still under way; otherwise its answer would bring back a fan of
          // the previous creator after the clearing below.
          wantedFan = 0;
          state.setState({ fan: null, note: '', reply: '', draftStatus: '', error: '' });
          loadScope();
        }),
        followSearch(),
      ];
      return () => stops.forEach((stop) => stop());
    },
  };
}
