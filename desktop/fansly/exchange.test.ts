/*
 * Tests how a question put to a page gets its answer, or is given up when time runs out or the
 * document goes. `setUp` joins the exchange and its channels to a fake platform and clock; `ask`
 * sends the same job each time, and the tests play the page by sending replies that carry the id
 * of the request.
 */
import { expect, test, vi } from 'vitest';
import { fakeClock } from '../../testing/fake-clock.ts';
import { createIsFanslyUrl, fanslySite } from '../../shared/fansly/site.ts';
import { createFakePlatform, type FakePage } from '../platform/testing/fake-platform.ts';
import { ownAccounts } from '../testing/own-accounts.ts';
import { createPageExchange } from './exchange.ts';
import { createPageChannels } from './page-channels.ts';

const answerChannel = 'dovra-internal-ondi-sync-result';

function setUp() {
  const platform = createFakePlatform();
  const clock = fakeClock();
  const log = vi.fn();
  const channels = createPageChannels({
    messages: platform.messages,
    isFanslyUrl: createIsFanslyUrl(fanslySite),
    log,
  });
  const exchange = createPageExchange(channels, ownAccounts, clock);
  // Each creator number leads to a partition of its own, so `open(1)` and `open(2)` are pages of
  // different sessions.
  const open = (creator: number) =>
    platform.createPage(
      'embedded',
      platform.partition(`persist:fansly-crm-a-creator-${creator}`),
      {},
      'https://fansly.com/home',
    );
  return {
    clock,
    log,
    open,
    ask: (page: FakePage) =>
      exchange.ask(page, { job: 'ondi-sync', fields: { force: true, groupLimit: 25 } }, 45_000),
    // The id isn't known beforehand; it is read from what the page was sent, with `index` counting
    // the requests in the order of asking.
    requestId: (page: FakePage, index = 0) =>
      (page.sent[index]?.payload as { __requestId: string }).__requestId,
  };
}

test('requests of one millisecond each get their own answer, whatever the order', async () => {
  const { open, ask, requestId } = setUp();
  const page = open(1);
  const answers = [ask(page), ask(page)];
  // The second request is answered first. Each result carries its index, so mixed-up answers would
  // come out as 1, 0.
  for (const index of [1, 0]) page.sends(answerChannel, { requestId: requestId(page, index), result: index });
  expect(await Promise.all(answers)).toEqual([{ result: 0 }, { result: 1 }]);
});

test('only the page that was asked answers, on the channel of the job, from Fansly, in the right shape', async () => {
  const { open, ask, requestId, clock, log } = setUp();
  const page = open(1);
  const answer = ask(page);
  // The id is right, so the replies below can be turned down only for their page, their channel or
  // their address.
  const reply = { requestId: requestId(page), result: 'wrong' };
  open(2).sends(answerChannel, reply);
  page.sends('dovra-internal-ondi-send-result', reply);
  page.sends(answerChannel, reply, { url: 'https://example.com/' });
  page.sends(answerChannel, 'nonsense');
  // Of the four messages turned down, exactly one leaves a line in the log.
  expect(log).toHaveBeenCalledOnce();
  clock.advance(45_000);
  // This reply is right in everything but comes after the 45 seconds have passed, so the outcome
  // stays a timeout.
  page.sends(answerChannel, reply);
  expect(await answer).toEqual({ lost: 'timeout' });
  // Giving up also takes the request back from the page.
  expect(page.takenBack).toEqual(['dovra-ondi-sync-request']);
});

test('a document that has gone is not waited for', async () => {
  const { open, ask } = setUp();
  const [crashing, closing, reloading] = [open(1), open(2), open(3)];
  const answers = [ask(crashing), ask(closing), ask(reloading)];
  crashing.emit('crashed', { reason: 'oom' });
  await closing.close();
  // The first move keeps the document; the second puts another in its place, and whatever would
  // have answered goes with the old one.
  reloading.navigate('https://fansly.com/messages/1', { withinPage: true });
  reloading.navigate('https://fansly.com/messages/1');
  // The clock never moves here, so no outcome comes from the time limit. The last question goes to
  // a page that was closed before it was asked.
  expect(await Promise.all([...answers, ask(closing)])).toEqual([
    { lost: 'crashed' },
    { lost: 'closed' },
    { lost: 'replaced' },
    { lost: 'closed' },
  ]);
});
