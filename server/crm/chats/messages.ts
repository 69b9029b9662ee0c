/*
 * Takes a batch of one fan's chat messages from a request and stores the new ones. The handler
 * settles which creator the member may work for, hands the raw messages to one transaction, then
 * announces the change and answers with counts. Within the transaction the fan is upserted first,
 * because the copy check and each insert need the fan's id. Every message is normalised before
 * anything is decided about it.
 */
import type { Request, RequestHandler, Response } from 'express';
import { signedIn } from '../../auth/context.ts';
import type { AccessScope } from '../../auth/scope.ts';
import { type Clock, readInstant } from '../../base/clock.ts';
import { refuse } from '../../base/errors.ts';
import type { FreshState } from '../../base/ports.ts';
import { isRecord, recordOf, toText } from '../../base/values.ts';
import type { Writer } from '../../store/database.ts';
import type { FanRow } from '../../store/rows.ts';
import { requireNamedCreator } from '../creators/creators-access.ts';
import { fanDetails, requireFanAccess } from '../fans/fan-reads.ts';
import { type FanProfile, upsertFan } from '../fans/fans.ts';
import { agentCopies } from './agent-copies.ts';
import { confirmPreparedPpvFromMessage } from '../sales/offers.ts';
import { storedBody } from './stored-body.ts';

/** Takes in the chat messages that were read on Fansly. None is written by hand. */
export function createMessageRoutes(deps: {
  db: Writer;
  clock: Clock;
  scope: AccessScope;
  freshState: FreshState;
}) {
  const { db, clock } = deps;

  return { importMany, refuseSingle } satisfies Record<string, RequestHandler>;

  function importMany(request: Request, response: Response): void {
    const agencyId = signedIn(request).agency.id;
    const body = recordOf(request.body);
    const creator = requireNamedCreator(deps, request, body);
    const profile = isRecord(body.fan) ? body.fan : refuse(400, 'Fan is required');
    // A body without a message array still goes through: the fan is upserted and both counts come
    // out as 0.
    const messages = Array.isArray(body.messages) ? body.messages : [];
    const { fan, inserted } = importMessages(db, creator.id, profile, messages, clock.now());
    deps.freshState.emitState({ agencyId, fanId: fan.id, creatorId: creator.id });
    // `duplicate` is simply what wasn't inserted: of 5 messages with one empty, one agent copy and
    // one already stored, 2 are inserted and 3 are reported as duplicates.
    response.json({
      ok: true,
      fan: fanDetails(db, fan.id, agencyId),
      inserted,
      duplicate: messages.length - inserted,
    });
  }

  function refuseSingle(request: Request): void {
    // Runs before the 409, so a request that fails the access check gets that answer instead.
    requireFanAccess(deps, request, recordOf(request.body).fanId);
    refuse(409, 'Messages are recorded only after verified Fansly delivery.', {
      code: 'platform_ack_required',
    });
  }
}

/** Stores what is new of a fan's messages. An outbound one may be the prepared offer that it shows as sent. */
export function importMessages(
  db: Writer,
  creatorId: number,
  profile: FanProfile,
  messages: unknown[],
  now: string,
): { fan: FanRow; inserted: number } {
  return db.transaction(() => {
    const fan = upsertFan(db, profile, creatorId, now);
    const isCopy = agentCopies(db, fan.id);
    let inserted = 0;
    for (const message of messages) {
      const { text, body, direction, createdAt, sourceHash, attachmentIds } = readMessage(message, now);
      if (!body) continue;
      // The hash is passed as it was sent, possibly empty; the substitute key is built only for
      // the insert below.
      if (direction === 'outbound' && isCopy({ body, createdAt, sourceHash })) continue;
      // A known hash makes the insert do nothing and `changes` 0. Without a hash, the joined
      // creator, fan, direction, body and time serve as the key, so an identical message is still
      // stored once.
      const { changes } = db.run(
        `INSERT INTO messages (creator_id, fan_id, direction, body, created_at, source_hash)
         VALUES (@creatorId, @fanId, @direction, @body, @createdAt, @sourceHash)
         ON CONFLICT (creator_id, fan_id, source_hash) DO NOTHING`,
        {
          creatorId,
          fanId: fan.id,
          direction,
          body,
          createdAt,
          sourceHash: sourceHash || [creatorId, fan.id, direction, body, createdAt].join(':'),
        },
      );
      inserted += changes;
      // Only a row that is new may confirm an offer, so importing the same history again confirms
      // nothing twice. The uncut text is passed, not the stored body.
      if (changes && direction === 'outbound') {
        confirmPreparedPpvFromMessage(db, creatorId, fan.id, text, createdAt, attachmentIds);
      }
    }
    // The latest time is taken from all stored messages, so importing older history can't set it
    // back.
    db.run(
      `UPDATE fans SET updated_at = @now,
         last_message_at = (SELECT MAX(created_at) FROM messages WHERE fan_id = @fanId)
       WHERE id = @fanId`,
      { fanId: fan.id, now },
    );
    return { fan, inserted };
  });
}

const longestHash = 500;

/**
 * Anything but the exact word 'outbound' counts as inbound, and so skips both the copy check and
 * the offer.
 */
function readMessage(input: unknown, now: string) {
  const message = recordOf(input);
  const text = toText(message.body).trim();
  return {
    /** A script may be longer, and its offer is known by the whole of it. */
    text,
    body: storedBody(text),
    direction: message.direction === 'outbound' ? 'outbound' : 'inbound',
    createdAt: readInstant(message.createdAt, now),
    sourceHash: toText(message.sourceHash).slice(0, longestHash),
    attachmentIds: message.attachmentIds,
  };
}
