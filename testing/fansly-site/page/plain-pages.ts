/** The pages that mostly stand still. */
import { api } from './api.ts';
import { h } from './dom.ts';
import { type View, site } from './site.ts';

const page = (...children: Parameters<typeof h>[2][]) =>
  h(
    'section',
    { style: { padding: '24px', height: '100%', overflow: 'auto', boxSizing: 'border-box' } },
    ...children,
  );

export function login(): View {
  const username = h('input', { placeholder: 'Username or Email', name: 'username' });
  const password = h('input', { placeholder: 'Password', type: 'password', name: 'password' });
  const problem = h('p');
  const submit = async (event: Event) => {
    // Keeps the browser from submitting the form itself, which would load a new document and cut
    // off the request below.
    event.preventDefault();
    try {
      const answer = await api('/login', { username: username.value, password: password.value });
      localStorage.setItem('session_token', answer.token);
      localStorage.setItem('device_id', answer.deviceId);
      // A full load instead of `site.go`: the state is read from the document once at its start,
      // so the signed-in state needs a new document. What was put in `localStorage` before
      // survives the load.
      location.href = '/home';
    } catch (error) {
      // A refused login leaves the form as it is, with the message below it.
      problem.textContent = (error as Error).message;
    }
  };
  const button = h('button', {}, 'Sign in');
  return {
    element: page(
      h('h1', {}, 'Log in'),
      h('form', { on: { submit: (event) => void submit(event as Event) } }, username, password, button),
      problem,
    ),
  };
}

export const home = (): View => ({
  element: page(h('h1', {}, 'For You'), h('p', {}, `Welcome back, ${site.state.user?.displayName}`)),
});

/**
 * The element is returned at once with an empty list, which fills when the answer comes. The view
 * has no `update`, so later changes of the state don't reload it.
 */
export function notifications(): View {
  const list = h('ul');
  const update = async () => {
    const found = await api<{ id: string; correlationId: string; createdAt: number }[]>(
      '/notifications?before=0&after=0&type=',
    );
    list.replaceChildren(
      ...found.map(({ id, correlationId, createdAt }) =>
        h(
          'li',
          {},
          h('img', { src: `https://cdn3.fansly.com/avatars/${id}.png`, width: 48, height: 48 }),
          new Date(createdAt).toLocaleString(),
          h('img', { src: `https://cdn3.fansly.com/media/${correlationId}/preview.png`, width: 120 }),
        ),
      ),
    );
  };
  void update();
  return { element: page(h('h1', {}, 'Notifications'), list) };
}

export function vault(): View {
  const list = h('ul');
  void api<{ albums: { title: string; itemCount: number }[] }>('/vault/albums').then(({ albums }) => {
    list.replaceChildren(...albums.map(({ title, itemCount }) => h('li', {}, `${title} ${itemCount}`)));
  });
  return { element: page(h('h1', {}, 'Media Vault'), list) };
}

/**
 * Takes the first part of the address as the handle: `/ada/posts` gives `ada`. The title shows it
 * until the answer brings the account's own username.
 */
export function profile(path: string): View {
  const handle = path.slice(1).split('/')[0]!;
  const title = h('h1', {}, `@${handle}`);
  const followers = h('p');
  // An address can name an account by its id: `user123` asks for `ids=123`, while `user12a` fails
  // the pattern and is looked up as a username.
  const id = /^user(\d+)$/.exec(handle)?.[1];
  const query = id ? `ids=${id}` : `usernames=${handle}`;
  // An empty list leaves `account` undefined; then the title keeps the handle and the line below
  // says so.
  void api<{ username: string; followCount: number }[]>(`/account?${query}`).then(([account]) => {
    if (account) title.textContent = `@${account.username}`;
    followers.textContent = account ? `${shortNumber(account.followCount)} Followers` : 'Not found';
  });
  return { element: page(title, followers) };
}

/**
 * Below 10,000 the count is written out, as in 9,999. From there it is rounded to tenths of a
 * thousand: 12,480 becomes 125 hundreds and so 12.5K.
 */
const shortNumber = (count: number) =>
  count < 10_000 ? count.toLocaleString('en-US') : `${Math.round(count / 100) / 10}K`;
