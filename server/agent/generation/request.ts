/*
 * Shapes a gathered context into the JSON body for the cloud, adding the signed-in user, the
 * creator's name and the fan's newest notes. Apart from the notes and that name it reads nothing
 * anew, so the model sees the same state that later judges its answer.
 */
import type { AuthContext } from '../../auth/context.ts';
import type { Reader } from '../../store/database.ts';
import type { CreatorRow } from '../../store/rows.ts';
import type { DraftContext } from './gather.ts';

/** The body that asks the cloud for a draft. */
export function draftRequest(db: Reader, { user }: AuthContext, context: DraftContext): object {
  const { fan, trigger, occasion } = context;
  // Long texts are cut to bound the request: 500 characters for a note, 1200 for a message. In
  // settings the pinned examples must follow the spread, or the stored ones with fans' names would
  // be sent. The scripts are the offerable ones, not the whole catalog.
  return {
    userId: String(user.id),
    userEmail: user.email,
    creator: creatorName(db, context.creatorId),
    fan: {
      displayName: fan.display_name || fan.handle || 'Fan',
      handle: fan.handle ?? '',
      totalSpendCents: fan.total_spend_cents,
      notes: db
        .all<{ body: string }>(
          `SELECT body FROM notes WHERE fan_id = ? AND deleted_at IS NULL
           ORDER BY created_at DESC, id DESC LIMIT 8`,
          [fan.id],
        )
        .map(({ body }) => body.slice(0, 500)),
    },
    messages: occasion.messages.map(({ direction, body, created_at }) => ({
      direction,
      body: body.slice(0, 1200),
      createdAt: created_at,
    })),
    styleSamples: context.styleSamples,
    voiceProfile: context.statistics,
    creatorVoiceProfile: context.profile,
    relevantExamples: context.examples,
    classification: context.classification,
    requestId: context.requestId,
    conversationTempo: context.tempo,
    salesCadence: context.cadence,
    commerceTrigger: trigger
      ? {
          kind: trigger.kind,
          amountCents: Math.max(0, trigger.amountCents),
          priceCents: Math.max(0, trigger.priceCents),
          createdAt: trigger.createdAt,
          scriptId: trigger.scriptId,
        }
      : null,
    recentOffers: context.recentOffers,
    settings: {
      ...context.settings,
      // As the samples have them, without fans' names.
      pinnedVoiceExamples: context.styleSamples
        .filter(({ isPinnedExample }) => isPinnedExample)
        .map(({ body }) => body),
    },
    scripts: context.offerable,
  };
}

/** The creator as the cloud's endpoints address them. */
export function creatorName(db: Reader, creatorId: number): { displayName: string } {
  const creator = db.get<CreatorRow>('SELECT * FROM creators WHERE id = ?', [creatorId]);
  // An empty display name also falls through to the handle, and a creator without a row still gets
  // a usable name.
  return { displayName: creator?.display_name || creator?.handle || 'Creator' };
}
