/*
 * Answers the request that is made when a script is used in a chat. The handler first checks the
 * script, the creator and the price, then finds or stores the fan and records the offer in one
 * transaction, and at last announces the new state. Values in the request win over those of the
 * script.
 */
import type { Request, RequestHandler } from 'express';
import { signedIn } from '../../auth/context.ts';
import type { AccessScope } from '../../auth/scope.ts';
import type { Clock } from '../../base/clock.ts';
import { refuse } from '../../base/errors.ts';
import type { FreshState } from '../../base/ports.ts';
import { type JsonObject, isRecord, recordOf, toNullableInt, toText } from '../../base/values.ts';
import type { Writer } from '../../store/database.ts';
import { handleKey, withKnownIdentity } from '../fans/fan-identity.ts';
import { requireFanAccess } from '../fans/fan-reads.ts';
import { upsertFan } from '../fans/fans.ts';
import { confirmNewOffer, recordPreparedOffer } from '../sales/offers.ts';
import { normalizeMoney } from '../revenue/revenue-values.ts';
import { usableScript } from './scripts.ts';

/**
 * A script was staged in a chat's composer. A priced one leaves a prepared offer, to be confirmed when its message
 * is seen in the chat.
 */
export function createScriptUseRoute(deps: {
  db: Writer;
  clock: Clock;
  scope: AccessScope;
  freshState: FreshState;
}): RequestHandler {
  const { db, clock, scope } = deps;
  return (request, response) => {
    const { agency } = signedIn(request);
    const body = recordOf(request.body);
    const script = usableScript(deps, request);
    // Any empty value falls back to the script's creator; for a shared script that leaves null.
    const creatorId = readCreator(request, body.creatorId || script.creator_id);
    // Unlike the creator, a price of 0 in the request counts: it makes a script of 1500 cents free
    // for this use.
    const priceCents = normalizeMoney(body.priceCents ?? script.price_cents);

    // One transaction, so that a fan first stored here and the offer are saved together or not at
    // all.
    const { fanId, offer } = db.transaction(() => {
      const fanId = findFan(request, body, creatorId);
      // The fan is looked up before this, so a free use can still store one and report it.
      if (creatorId === null || priceCents === 0) return { fanId, offer: null };
      // An empty text falls back to the script's, but an empty media list doesn't: it replaces the
      // script's media.
      const offer = recordPreparedOffer(
        db,
        {
          agencyId: agency.id,
          creatorId,
          fanId,
          scriptId: script.id,
          scriptTitle: script.title || 'Untitled PPV',
          body: toText(body.body) || script.body,
          priceCents,
          currency: toText(body.currency).toUpperCase() || 'USD',
          media: Array.isArray(body.mediaItems) ? body.mediaItems.filter(isRecord) : script.media_items,
          attachmentIds: body.attachmentIds,
        },
        clock.now(),
      );
      return { fanId, offer: confirmNewOffer(db, offer) };
    });
    // Comes after the transaction, so whoever reads on this signal finds the offer stored.
    deps.freshState.emitState({ agencyId: agency.id, fanId, creatorId });
    response.json({ ok: true, offer });
  };

  // A malformed id and a creator the member may not sell for get the same answer.
  function readCreator(request: Request, named: unknown): number | null {
    if (!named) return null;
    const id = toNullableInt(named);
    return id !== null && scope.canSellForCreator(signedIn(request), id)
      ? id
      : refuse(404, 'Creator not found');
  }

  /** The fan whose chat it was, stored when the service meets them first here. */
  function findFan(request: Request, body: JsonObject, creatorId: number | null): number | null {
    // A named fan must be within the member's reach and, when a creator is known, be that
    // creator's.
    if (body.fanId) {
      const fan = requireFanAccess(deps, request, body.fanId);
      if (creatorId !== null && fan.creator_id !== creatorId) {
        refuse(400, 'Fan does not belong to the selected creator');
      }
      return fan.id;
    }
    // Fans are stored per creator, so without one there is nobody to look up or store.
    if (creatorId === null) return null;
    const handle = toText(body.fanHandle).trim().replace(/^@/, '');
    const platformFanId = toText(body.platformFanId).trim() || (handle && `handle:${handleKey(handle)}`);
    if (!platformFanId) return null;
    const known = db.value<number>(
      `SELECT id FROM fans WHERE creator_id = ? AND platform = 'fansly' AND platform_fan_id = ?`,
      [creatorId, toText(body.platformFanId).trim()],
    );
    if (known !== undefined) return known;
    const displayName = toText(body.fanDisplayName) || handle;
    const profile = withKnownIdentity(db, creatorId, { platformFanId, handle, displayName });
    return upsertFan(db, profile, creatorId, clock.now()).id;
  }
}
