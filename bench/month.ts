/*
 * Fills a service with a month of an agency's work, then looks at what goes to the cloud: the size
 * of the whole copy, and the uploads in an idle hour and in a busy one. Time is the service's own
 * clock, which is moved on by hand, so an hour takes no hour. The month has to be synced before
 * the copy is weighed, and a quiet round has to pass before the hours are counted. The idle hour
 * comes first, on the month as it was filled.
 */
import { importMessages } from '../server/crm/chats/messages.ts';
import {
  type CloudService,
  type SignedIn,
  cloudOnly,
  startCloudService,
} from '../server/testing/cloud-service.ts';
import {
  type ReportedSale,
  passQuietRound,
  saleReport,
  signedAddress,
} from '../server/testing/quiet-round.ts';
import type { Result } from './measure.ts';

// An agency of 20 creators that sells 40 times a day, with the panels open and the agent on for one of them.
const [creators, days, salesADay] = [20, 30, 40];
/**
 * In all this makes 30,000 messages, 3,000 drafts, 6,000 media and 2,000 fans.
 */
const [messagesADay, draftsADay, mediaInVault, fansOfEach] = [1000, 100, 300, 100];

/** What each machine of the agency carries to the cloud: how much it is at a time, and in an hour. */
export async function benchMonth(): Promise<Result[]> {
  // The handle is that of the first creator made below, the same one who gets the drafts.
  const service = await startCloudService({ ...cloudOnly, DOVRA_AGENT_PILOT_HANDLE: 'creator0' });
  try {
    service.cloud.account({ email: 'ada@example.com' });
    const ada = await service.signIn('ada@example.com');
    const sales = await workForAMonth(service, ada);
    await service.shell.post('/api/cloud/sync', { agencyId: ada.agencyId });
    const state = service.cloud.workspace('northern-lights').state as Record<string, unknown[]>;
    // Each part is weighed as JSON in bytes, not characters. The largest come first, since the
    // details name the first six.
    const sizes = Object.entries(state)
      .map(([key, rows]) => ({ key, bytes: Buffer.byteLength(JSON.stringify(rows)) }))
      .sort((a, b) => b.bytes - a.bytes);
    const total = sizes.reduce((sum, { bytes }) => sum + bytes, 0);

    const uploads = () => service.cloud.callsTo('PUT /desktop-state');
    // Counts by position: the uploads made before the hour are skipped, and the rest belong to it.
    // A sync ends every minute, so the last minute's change is still counted.
    const inAnHour = async (work: (minute: number) => unknown) => {
      const before = uploads().length;
      for (let minute = 0; minute < 60; minute++) {
        await work(minute);
        await passQuietRound(service, ada, sales[0]!);
        service.clock.advance(60_000);
        // The next request finds the upload done, as it would after a minute.
        await service.shell.post('/api/cloud/sync', { agencyId: ada.agencyId });
      }
      const made = uploads().slice(before);
      return { count: made.length, bytes: made.reduce((sum, { bytes }) => sum + bytes, 0) };
    };
    // What the first round finds new isn't a part of it.
    await passQuietRound(service, ada, sales[0]!);
    await service.shell.post('/api/cloud/sync', { agencyId: ada.agencyId });
    const idle = await inAnHour(() => undefined);
    // Somebody writes with a fan every other minute and sells twice.
    const working = await inAnHour(async (minute) => {
      // Messages fall on the 30 even minutes. The two sales, at minutes 0 and 30, share a minute
      // with a message, so there are 30 minutes with a change, and the limit of 1.2 allows 36
      // uploads.
      if (minute % 2 === 0) await writeMessage(service, ada, sales[minute]!);
      if (minute % 30 === 0) {
        // The hash has to be new, or the sale would look like one from the month. The minute makes
        // the two differ: `fansly-ppv:90:9` and `fansly-ppv:930:9`.
        const sale = {
          ...sales[minute]!,
          sourceHash: `fansly-ppv:9${minute}:9`,
          createdAt: service.clock.now(),
        };
        await service.shell.post('/api/internal/purchase', saleReport(sale));
      }
    });
    return [
      {
        name: `the copy of a month with ${creators} creators and ${salesADay} sales a day ÷ 30 MB`,
        ratio: total / 30e6,
        limit: { atMost: 1 },
        details: `${megabytes(total)}: ${sizes
          .slice(0, 6)
          .map(({ key, bytes }) => `${key} ${megabytes(bytes)}`)
          .join(', ')}`,
      },
      {
        name: 'uploads of an idle machine in an hour, with the agent on and a chat open',
        ratio: idle.count,
        limit: { atMost: 0 },
        details: megabytes(idle.bytes),
      },
      {
        name: 'uploads of a machine on which somebody works, for each of its 30 changes in an hour',
        ratio: working.count / 30,
        limit: { atMost: 1.2 },
        details: `${working.count} uploads, ${megabytes(working.bytes)}`,
      },
    ];
  } finally {
    await service.stop();
  }
}

const megabytes = (bytes: number) => `${(bytes / 1e6).toFixed(1)} MB`;

/**
 * The order matters: creators first, whose ids the rest refers to, then messages and sales, which
 * bring the fans, and last the drafts, which need those fans.
 */
async function workForAMonth(service: CloudService, ada: SignedIn): Promise<ReportedSale[]> {
  const { db, clock, shell } = service;
  const ids: number[] = [];
  for (let index = 0; index < creators; index++) {
    const { body } = await ada.post('/api/creators', {
      handle: `creator${index}`,
      displayName: `Creator ${index}`,
    });
    ids.push(body.id);
    const items = Array.from({ length: mediaInVault }, (_, medium) => ({
      account_media_id: `7000000000000${index}${1000 + medium}`,
      media_id: `8000000000000${index}${1000 + medium}`,
      title: `beach-${medium}.mp4`,
      custom_filename: `beach-${medium}.mp4`,
      mimetype: 'video/mp4',
      media_type: 2,
      local_path: signedAddress(String(medium), 0),
    }));
    await ada.post('/api/vault/sync', { creatorId: body.id, items });
  }
  const start = clock.millis() - days * 86_400_000;
  // Spreads work over creators and fans so that a fan stays with one creator. Number 1 goes to
  // creator 1 and fan 7, number 21 to creator 1 and fan 147, and number 2001 is back at fan 7. As
  // 7 shares no factor with 2,000, all fans have their turn before one comes again.
  const buyer = (sale: number) => {
    const creator = sale % creators;
    // BigInt, because numbers of this size are beyond what a plain number holds exactly, and
    // neighbouring ids would fall together.
    const id = String(300_000_000_000_000_000n + BigInt((sale * 7) % (fansOfEach * creators)));
    return {
      creatorId: ids[creator]!,
      fan: { platformFanId: id, handle: `fan${id}`, displayName: `Fan ${id}` },
    };
  };
  // Places number `index` of `of` evenly in the month, which ends now: 1,200 sales lie 36 minutes
  // apart. The first falls on the start, the last just short of the end.
  const at = (index: number, of: number) => new Date(start + (index / of) * days * 86_400_000).toISOString();
  const importOne = (index: number) => {
    const { creatorId, fan } = buyer(index);
    const createdAt = at(index, messagesADay * days);
    const message = {
      direction: index % 2 ? 'inbound' : 'outbound',
      body: `Message ${index}: how was your day? I was thinking about what you said.`,
      createdAt,
      sourceHash: `fansly-message:${500_000_000_000_000_000n + BigInt(index)}`,
    };
    const avatarUrl = signedAddress(fan.platformFanId, 0);
    importMessages(db, creatorId, { ...fan, avatarUrl }, [message], createdAt);
  };
  // One transaction for each day, so that a thousand messages share a commit. The pause lies
  // between two transactions, never inside one.
  for (let day = 0; day < days; day++) {
    db.transaction(() => {
      for (let index = day * messagesADay; index < (day + 1) * messagesADay; index++) importOne(index);
    });
    // Idle connections that the service has given up meanwhile are noticed only between two pieces of work.
    await new Promise((resolve) => setTimeout(resolve));
  }
  const sales: ReportedSale[] = [];
  // Sales go through the shell's own route one by one, unlike the messages. Prices run from 1,500
  // to 4,500 cents and media from 1 to 5, both by turns.
  for (let index = 0; index < salesADay * days; index++) {
    const sale = {
      ...buyer(index),
      sourceHash: `fansly-ppv:${600_000_000_000_000_000n + BigInt(index)}:${700_000_000_000_000_000n + BigInt(index)}`,
      amountCents: 1500 + (index % 7) * 500,
      createdAt: at(index, salesADay * days),
      media: 1 + (index % 5),
    };
    sales.push(sale);
    await shell.post('/api/internal/purchase', saleReport(sale));
  }
  addDrafts(service, ada.agencyId, ids[0]!, at);
  return sales;
}

/** As the agent leaves them, with a log each. */
function addDrafts(
  { db }: CloudService,
  agencyId: number,
  creatorId: number,
  at: (index: number, of: number) => string,
) {
  // There must be at least one fan here, or the remainder below gives no index. With the 100 fans
  // of this creator, each gets 30 drafts.
  const fans = db.all<{ id: number }>('SELECT id FROM fans WHERE creator_id = ?', [creatorId]);
  db.transaction(() => {
    for (let index = 0; index < draftsADay * days; index++) {
      const createdAt = at(index, draftsADay * days);
      const draft = db.run(
        `INSERT INTO ai_agent_drafts (agency_id, creator_id, fan_id, body, status, reason, read_messages, created_at, updated_at)
         VALUES (?, ?, ?, 'haha you are so sweet, what are you up to tonight?', 'sent', 'Keeps the chat going', ?, ?, ?)`,
        [
          agencyId,
          creatorId,
          fans[index % fans.length]!.id,
          JSON.stringify([`fansly-message:${index}`]),
          createdAt,
          createdAt,
        ],
      );
      // The log points to the draft just inserted. Its two filler texts come to 1,500 characters,
      // about 4.5 MB over all drafts, so the logs weigh in the copy.
      db.run(
        `INSERT INTO ai_generation_logs (agency_id, creator_id, draft_id, request_id, classification_json, validation_json, created_at)
         VALUES (?, ?, ?, ?, ?, ?, ?)`,
        [agencyId, creatorId, draft.id, `request-${index}`, 'c'.repeat(600), 'v'.repeat(900), createdAt],
      );
    }
  });
}

/**
 * The text carries the clock's time, so messages written in different minutes differ.
 */
const writeMessage = (service: CloudService, ada: SignedIn, { creatorId, fan }: ReportedSale) =>
  ada.post('/api/messages/bulk', {
    creatorId,
    fan,
    messages: [{ direction: 'outbound', body: `At ${service.clock.now()}`, createdAt: service.clock.now() }],
  });
