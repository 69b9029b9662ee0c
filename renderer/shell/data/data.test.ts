/*
 * Checks how lists are read page by page and how loaded values are shown, with a fake environment
 * answering for the local service. Requests pass through a real service object. A resource whose
 * initial value is a list reads through the pager, so the last test exercises both.
 */
import { expect, test } from 'vitest';
import { settled } from '../../../testing/fake-clock.ts';
import { fakeEnvironment, type Route } from '../../testing/fake-environment.ts';
import { fetchAllPages } from './pages.ts';
import { createResource } from './resource.ts';
import { createService } from './service.ts';

function setUp(routes: Record<string, Route>) {
  const world = fakeEnvironment({ routes });
  return { world, service: createService(world, () => 'No answer'), cache: new Map<string, unknown>() };
}

test('a list is read to its last page, from the window’s own origin', async () => {
  const { world, service } = setUp({
    'GET /api/fans': ({ path }) =>
      path.includes('cursor=two') ? { body: [3] } : { body: [1, 2], headers: { 'X-Next-Cursor': 'two' } },
  });
  const { payload } = await fetchAllPages(service, 'https://elsewhere.example/api/fans?limit=2');
  expect(payload).toEqual([1, 2, 3]);
  expect(world.requests.map(({ route }) => route)).toEqual([
    'GET /api/fans?limit=2',
    'GET /api/fans?limit=2&cursor=two',
  ]);
});

test('a list without an end, a refused page and an answer that is no list give nothing', async () => {
  const { world, service } = setUp({
    'GET /endless': { body: [1], headers: { 'X-Next-Cursor': 'more' } },
    'GET /half': ({ path }) =>
      path.includes('cursor') ? { status: 500 } : { body: [1], headers: { 'X-Next-Cursor': 'more' } },
    'GET /object': { body: {} },
  });
  await expect(fetchAllPages(service, '/endless')).rejects.toThrow(
    'Dovra stopped an unexpectedly long paginated response',
  );
  // Every page names another, so the loop runs its full 100 rounds and only then throws.
  expect(world.requests).toHaveLength(100);
  // The first page's item is dropped, and the response handed back is that of the page that
  // failed.
  expect(await fetchAllPages(service, '/half')).toMatchObject({ payload: null, response: { status: 500 } });
  expect((await fetchAllPages(service, '/object')).payload).toBeNull();
});

test('a resource shows the newest address’s answer and never empties', async () => {
  let answerSlow = (_answer: object) => {};
  const { world, service, cache } = setUp({
    'GET /slow': () => new Promise((resolve) => (answerSlow = resolve)),
    'GET /b': { body: ['b'] },
  });
  const resource = createResource<string[]>(service, cache, []);
  const value = () => resource.state.getState().value;
  await resource.load('/missing');
  expect(resource.state.getState().status).toBe('failed');

  // Not awaited, because it stays open until `answerSlow` is called. Loading `/b` takes its place
  // as the running load, so the late answer is dropped.
  void resource.load('/slow');
  await resource.load('/b');
  answerSlow({ body: ['late'] });
  await settled();
  expect(value()).toEqual(['b']);

  world.routes['GET /b'] = { status: 500 };
  // A list resource ignores an object, so `['b']` stays.
  resource.set({} as never);
  // The cached answer shows first; the 500 then reads as null and leaves a ready value alone.
  await resource.load('/b');
  expect(resource.state.getState()).toEqual({ value: ['b'], status: 'ready' });

  // What a screen sets itself isn't remembered; the last answer is.
  resource.set(['mine']);
  expect(createResource<string[]>(service, cache, [], '/b').state.getState().value).toEqual(['b']);
  // An answer of another kind under the same address is forgotten.
  cache.set('/b', { not: 'a list' });
  // The wrong entry is deleted before the request goes out, and the route still answers 500, so
  // nothing refills it.
  await resource.load('/b');
  expect(value()).toEqual(['mine']);
  expect(cache.has('/b')).toBe(false);
});
