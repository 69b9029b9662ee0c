import { expect, onTestFinished, test, vi } from 'vitest';
import { startCloudStandIn } from '../../testing/cloud/stand-in.ts';
import { startAppOnFansly } from '../../testing/fansly-site/app.ts';
import { patient } from '../../testing/patient.ts';

// The whole way of a message: from the fan on the site through page, shell and service to the model, and back.

const draftRoute = 'POST /api/agent/draft';
const longAgo = 120_000;

/** `fastByMs`: how far this computer's clock is ahead of Fansly's. */
async function startAgent({ fastByMs = 0 } = {}) {
  const cloud = await startCloudStandIn();
  // Registered before the app starts, so the cloud is stopped even if that start fails.
  onTestFinished(() => cloud.stop());
  const app = await startAppOnFansly({
    screens: true,
    // With 3_600_000 this clock runs one hour behind Date.now(); with the default 0 both agree.
    now: () => Date.now() - fastByMs,
    env: {
      ...cloud.env,
      DOVRA_AGENT_PILOT_HANDLE: 'creator1',
      DOVRA_FANSLY_AUTOMATION_APPROVED: '1',
    },
  });
  const { site, service, owner, window } = app;
  const creator = app.creators[0]!;
  const { db } = service;

  // The three records build on each other: the vault item holds the medium's two ids, and the
  // script's media_json names the vault item with the same ids.
  const medium = creator.fansly.addMedium({ filename: 'lake.jpg' });
  const vaultItem = db.run(
    `INSERT INTO vault_items (creator_id, title, category, account_media_id, media_id) VALUES (?, 'Lake', 'All', ?, ?)`,
    [creator.id, medium.id, medium.mediaId],
  ).id;
  const media = [
    { vault_item_id: vaultItem, account_media_id: medium.id, media_id: medium.mediaId, role: 'paid' },
  ];
  const scriptId = db.run(
    `INSERT INTO scripts (agency_id, creator_id, title, category, body, price_cents, media_json)
     VALUES (?, ?, 'Lake', 'All', '', 1500, ?)`,
    [owner.agencyId, creator.id, JSON.stringify(media)],
  ).id;

  /** A fan who wrote some time ago, as nobody answers within seconds. */
  function fanWrites(name: string, text: string) {
    const fan = site.world.addFan({ username: name.toLowerCase(), displayName: name });
    const chat = site.world.openChat(creator.fansly, fan, { unread: 1 });
    // The age is counted on the site's clock, not this computer's, so the message is two minutes
    // old there even when the two clocks differ.
    site.world.write(chat, fan, text, { at: site.world.now() - longAgo });
    return chat;
  }
  // Tries again until the text is on the page, because reads and renders finish at their own time.
  const shows = (text: string) =>
    vi.waitFor(async () => expect(await window.run('document.body.innerText')).toContain(text), patient);
  // Waits for the name to show before it looks for the button. The match is exact after trimming,
  // and an aria-label takes precedence over the visible text. JSON.stringify turns the name into a
  // quoted literal inside the page's script.
  const press = async (name: string) => {
    await shows(name);
    await window.run(`[...document.querySelectorAll('button')]
      .find((button) => (button.getAttribute('aria-label') ?? button.innerText).trim() === ${JSON.stringify(name)}).click()`);
  };
  /** As a person types it, which the window's framework has to notice. */
  const type = (text: string) =>
    window.run(`(() => {
      const field = document.querySelector('textarea');
      Object.getOwnPropertyDescriptor(HTMLTextAreaElement.prototype, 'value').set.call(field, ${JSON.stringify(text)});
      field.dispatchEvent(new Event('input', { bubbles: true }));
    })()`);
  // Keeps only the creator's messages, so the fan's own text doesn't count as something sent.
  const sentTo = ({ messages }: { messages: { content: string; senderId: string }[] }) =>
    messages.filter(({ senderId }) => senderId === creator.fansly.id).map(({ content }) => content);
  return { ...app, cloud, creator, scriptId, fanWrites, shows, press, type, sentTo };
}

test('a person edits and approves an offer, the fan gets it once, and its sale finds it', async () => {
  const { site, service, window, cloud, creator, scriptId, embed, fanWrites, shows, press, type, sentTo } =
    await startAgent();
  const chat = fanWrites('Sam', 'can i buy a video?');
  await embed(creator, '/home');
  // The draft names the script inserted above, whose 1500 cents are the price expected of the
  // offer below.
  cloud.always(draftRoute, {
    body: { draft: { body: 'for you?', action: 'offer', scriptId, confidence: 0.95 } },
  });
  await press('Ondi AI');
  await press('Sync Fansly');
  await shows('can i buy a video?');
  await press('Analyze now');
  await shows('ONDI · PPV');
  // Replaces the model's "for you?", so the later checks can tell the person's words from the
  // draft's.
  await type('only for you');
  await press('Approve & send');
  await shows('Sent and verified by Fansly.');
  // Comparing the whole list also shows that nothing was sent twice.
  expect(sentTo(chat)).toEqual(['only for you']);

  // A function, since the same row is read once after sending and again after the sale.
  const offer = () => service.db.get('SELECT status, price_cents, script_body FROM ppv_offers');
  expect(offer()).toEqual({ status: 'sent', price_cents: 1500, script_body: 'only for you' });
  const message = chat.messages.at(-1)!;
  site.sell({ creator: creator.fansly, fan: chat.fan, cents: 1500, message }).unlock();
  // The unlock happens on the site; this scan has the app read the creator's sales before the
  // offer is checked again.
  await window.run(`crmDesktop.scanRevenueLab({ creatorId: ${creator.id}, groupLimit: 25 })`);
  expect(offer()).toMatchObject({ status: 'purchased' });
});

test('a reply that Fansly is slow to show is not sent again in other words', async () => {
  const { site, window, cloud, creator, embed, fanWrites, shows, press, type, sentTo } = await startAgent();
  const chat = fanWrites('Sam', 'how was your day?');
  await embed(creator, '/home');
  cloud.always(draftRoute, { body: { draft: { body: 'so cozy', action: 'reply', confidence: 0.95 } } });
  await press('Ondi AI');
  await press('Sync Fansly');
  await press('Analyze now');
  await shows('ONDI · REPLY');
  // The object is kept in a variable because the test changes it later: the message stays hidden
  // from reads until hiddenForReads is set to 0.
  const fate = { silent: true, hiddenForReads: Infinity };
  site.faults.nextMessage = fate;
  await press('Approve & send');
  await shows('message_delivery_unverified');
  await type('very cozy');
  const looks = () => site.log.to('/message', { method: 'GET' }).length;
  // Counted before the second approval, so that the wait below can tell a new look at the chat
  // from earlier ones.
  const looksBefore = looks();
  await press('Approve & send');
  await vi.waitUntil(() => looks() > looksBefore, patient);
  // Only now may the message show. Had it shown sooner, the second approval could have found it at
  // once, and the case of a retry with other words and no visible message would go untested.
  fate.hiddenForReads = 0;
  // The button may be gone once the inbox has cleared the queue, hence the optional click.
  const approve = `[...document.querySelectorAll('button')].find(({ innerText }) => innerText === 'Approve & send')?.click()`;
  // Either this person's next try finds the message, or the inbox shows it first.
  await vi.waitFor(async () => {
    await window.run(approve);
    const text = await window.run('document.body.innerText');
    expect(text).toMatch(/has reached this fan after all|Queue clear/);
  }, patient);
  // The first wording is the only one that arrived, though "very cozy" was approved afterwards.
  expect(sentTo(chat)).toEqual(['so cozy']);
});

test('in automatic mode it answers by itself, also on a fast clock, but never a minor, a complaint or after a pause', async () => {
  const { service, owner, cloud, creator, window, embed, fanWrites, shows, press, sentTo } = await startAgent(
    { fastByMs: 3_600_000 },
  );
  const settings = { creatorId: creator.id, mode: 'auto', quietHoursStart: '00:00', quietHoursEnd: '00:00' };
  await owner.put('/api/agent/settings', settings);
  const glad = fanWrites('Sam', 'how was your day?');
  const minor = fanWrites('Kim', 'hey im 16');
  const angry = fanWrites('Jo', 'i want a refund');
  await embed(creator, '/home');
  // The runner listens for the window's focus, so this event prompts a look without waiting for a
  // timer.
  const look = () => window.run(`window.dispatchEvent(new Event('focus'))`);
  await look();
  await vi.waitFor(() => expect(sentTo(glad)).toEqual(['missed you today']), patient);
  // The message can be on the site before the app has recorded its delivery, so the draft's status
  // is waited for separately.
  const delivered = () => service.db.value("SELECT COUNT(*) FROM ai_agent_drafts WHERE status = 'sent'");
  await vi.waitFor(() => expect(delivered()).toBe(1), patient);
  expect([sentTo(minor), sentTo(angry)]).toEqual([[], []]);

  await press('Ondi AI');
  await press('Pause Ondi');
  await shows('Ondi is paused.');
  // Taken before the late fan writes, to show at the end that the pause kept the model from being
  // asked.
  const calls = cloud.callsTo(draftRoute).length;
  const late = fanWrites('Robin', 'hello?');
  await press('Sync Fansly');
  await shows('hello?');
  const waits = `[...document.querySelectorAll('button time')].map(({ innerText }) => innerText).join()`;
  // The ages must be single-digit minutes. A message two minutes old would be over an hour old if
  // its age were taken from the fast clock.
  expect(await window.run(waits)).toMatch(/^(\dm ago,?)+$/);
  // Even a cycle asked for directly finds nothing to do during the pause.
  expect((await owner.post('/api/agent/cycle', { creatorId: creator.id })).body.actions).toEqual([]);
  expect(sentTo(late)).toEqual([]);
  expect(cloud.callsTo(draftRoute)).toHaveLength(calls);
});
