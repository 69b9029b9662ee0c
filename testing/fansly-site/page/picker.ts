/** The dialog in which media are chosen from the vault. */
import type { Album, Medium } from '../records.ts';
import { api } from './api.ts';
import { control } from './control.ts';
import { h } from './dom.ts';
import { overlay } from './overlay.ts';
import { site } from './site.ts';

export interface Choice {
  mediaId: string;
  filename: string;
  url: string;
}

/**
 * The rows give the order and the names, and the files come beside them: a row's `mediaId` is the
 * `id` of its file in `media`.
 */
interface VaultPage {
  albumMedia: { id: string; mediaId: string; customFilename: string }[];
  media: Medium[];
}

/**
 * The choice lives in a map outside the tiles, so it outlasts a change of album or search, which
 * rebuilds the grid. `onPicked` runs only from the Add button, after the dialog has closed, with
 * the choices in the order in which they were made; a medium taken out and chosen again moves to
 * the end.
 */
export function pickMedia(onPicked: (choices: Choice[]) => void): void {
  const chosen = new Map<string, Choice>();
  const tabs = h('div', { style: { display: 'flex', gap: '12px' } });
  const search = h('input', { placeholder: 'Search media', style: { height: '24px', margin: '8px 0' } });
  const grid = h('div', {
    style: {
      display: 'flex',
      flexWrap: 'wrap',
      gap: '10px',
      overflow: 'auto',
      flex: '1',
      alignContent: 'start',
    },
  });
  const footer = h('div', { style: { height: '36px' } });
  const content = h(
    'div',
    {
      style: {
        display: 'flex',
        flexDirection: 'column',
        height: '100%',
        padding: '12px',
        boxSizing: 'border-box',
      },
    },
    h('h3', { style: { margin: '0 0 8px' } }, 'Media Vault'),
    tabs,
    search,
    grid,
    footer,
  );
  const dialog = overlay({ width: '560px', height: '440px', bottom: '20px', left: '36%' }, 'dialog', content);

  const showFooter = () =>
    footer.replaceChildren(
      chosen.size
        ? control(`Add ${chosen.size} Media`, () => {
            dialog.close();
            onPicked([...chosen.values()]);
          })
        : '',
    );

  function tile({ mediaId, customFilename }: VaultPage['albumMedia'][number], url: string) {
    const toggle = h('span', {
      style: {
        position: 'absolute',
        top: '2px',
        right: '2px',
        width: '24px',
        height: '24px',
        borderRadius: '12px',
        border: '1px solid #fff',
        boxSizing: 'border-box',
        cursor: 'pointer',
      },
      on: {
        click() {
          // `delete` answers false when the medium wasn't chosen, so one click handler both adds
          // and removes.
          if (!chosen.delete(mediaId)) chosen.set(mediaId, { mediaId, filename: customFilename, url });
          toggle.style.background = chosen.has(mediaId) ? '#06c' : '';
          showFooter();
        },
      },
    });
    // A tile built again after a new search must show that its medium is still chosen.
    if (chosen.has(mediaId)) toggle.style.background = '#06c';
    return h(
      'div',
      {
        ...(site.state.look.tileIds && { 'data-media-id': mediaId }),
        style: { position: 'relative', width: '120px', height: '110px', background: '#ddd' },
      },
      h('img', { src: url, alt: '', width: 120, height: 90 }),
      h('div', { style: { fontSize: '11px', overflow: 'hidden', whiteSpace: 'nowrap' } }, customFilename),
      toggle,
    );
  }

  // The id of the last row shown, from which the next page continues. '0' stands for a fresh start
  // and makes the next answer replace the grid instead of adding to it.
  let last = '0';
  let loading: Promise<void> | null = null;
  let albumId = '';
  async function loadMore() {
    const query = `albumId=${albumId}&before=${last}&after=0&mediaType=&search=${encodeURIComponent(search.value)}`;
    const page = await api<VaultPage>(`/media/vaultnew?${query}`);
    const files = new Map(page.media.map((file) => [file.id, file]));
    const url = (mediaId: string) => files.get(mediaId)?.variants[0]?.locations[0]?.location ?? '';
    // Cleared only once the answer is there, so the old tiles stay visible while a new album or
    // search loads.
    if (last === '0') grid.replaceChildren();
    grid.append(...page.albumMedia.map((row) => tile(row, url(row.mediaId))));
    // An empty page leaves the position where it was.
    last = page.albumMedia.at(-1)?.id ?? last;
  }
  // While a page loads, further calls get the same promise. Otherwise several scroll events near
  // the end would fetch the same page and append it more than once.
  const more = () => (loading ??= loadMore().finally(() => (loading = null)));
  grid.addEventListener('scroll', () => {
    // With a content height of 1000 and a visible height of 300, loading starts once `scrollTop`
    // exceeds 640.
    if (grid.scrollTop + grid.clientHeight > grid.scrollHeight - 60) void more();
  });
  search.addEventListener('input', () => {
    // Waits for a running load, which would otherwise overwrite the reset position with its own
    // last row, and whose promise `more` would return instead of starting a new search.
    void Promise.resolve(loading).then(() => {
      last = '0';
      return more();
    });
  });
  void api<{ albums: (Album & { itemCount: number })[] }>('/vault/albums').then(({ albums }) => {
    const select = (id: string) => {
      albumId = id;
      last = '0';
      void more();
    };
    tabs.replaceChildren(
      ...albums.map(({ id, title, itemCount }) => control(`${title} ${itemCount}`, () => select(id))),
    );
    // The first album opens without a click, so the answer must hold at least one.
    select(albums[0]!.id);
  });
}
