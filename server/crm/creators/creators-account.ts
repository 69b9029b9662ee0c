import type { Request, Response } from 'express';
import { isAccountId } from '../../../shared/fansly/account.ts';
import { fanslyHandleIn, isSameHandle } from '../../../shared/fansly/handles.ts';
import type { Clock } from '../../base/clock.ts';
import { refuse } from '../../base/errors.ts';
import type { FreshState } from '../../base/ports.ts';
import { type JsonObject, recordOf, toNullableInt, toText } from '../../base/values.ts';
import type { Writer } from '../../store/database.ts';
import { PLACEHOLDER_CREATOR_ID } from '../../store/defaults.ts';
import type { CreatorRow } from '../../store/rows.ts';
import { handleKey, hasHandle } from '../fans/fan-identity.ts';

/**
 * The shell tells which account at Fansly is the creator's, and what that is called there. An account belongs to one
 * active creator of the agency. Where her name is another account's at Fansly, that is told as the `namesake`.
 */
export const createCreatorAccountRoute =
  ({ db, clock, freshState }: { db: Writer; clock: Clock; freshState: FreshState }) =>
  (request: Request, response: Response): void => {
    const body = recordOf(request.body);
    const accountId = toText(body.accountId);
    if (!isAccountId(accountId)) refuse(400, 'accountId is required');
    const creator =
      db.get<CreatorRow>(
        `SELECT * FROM creators WHERE id = ? AND platform = 'fansly' AND platform_creator_id <> ?
         AND status = 'active'`,
        [toNullableInt(request.params.id), PLACEHOLDER_CREATOR_ID],
      ) ?? refuse(404, 'Active creator not found');
    const handle = fanslyHandleIn(toText(body.handle));
    const owner = ownerOf(db, creator, accountId, handle);
    if (owner) {
      const name = owner.display_name || owner.handle;
      refuse(
        409,
        `This Fansly account belongs to ${name}. Sign in with another account, or pause ${name} first.`,
        {
          code: 'fansly_account_taken',
        },
      );
    }
    const namesake = recordOf(body.namesake);
    if (body.namesake && !isFan(db, creator, namesake)) refuse(409, 'Another account has the creator’s name');
    db.transaction(() => keepAccount(db, creator, { accountId, handle, now: clock.now() }));
    freshState.emitState({ agencyId: creator.agency_id, creatorId: creator.id });
    response.json({ ok: true, creatorId: creator.id });
  };

/** Who was linked before accounts were kept has the one that bears her name. */
function ownerOf(db: Writer, { id, agency_id }: CreatorRow, accountId: string, handle: string) {
  return db
    .all<CreatorRow>(
      `SELECT * FROM creators WHERE agency_id = ? AND id <> ? AND platform = 'fansly' AND status = 'active'`,
      [agency_id, id],
    )
    .find((other) =>
      other.account_id ? other.account_id === accountId : isSameHandle(other.handle, handle || null),
    );
}

/** Earlier builds named creators after whoever stood on their earnings page. */
const isFan = (db: Writer, { id }: CreatorRow, { id: accountId, username }: JsonObject): boolean => {
  const name = handleKey(username);
  return (
    db.value<number>(
      `SELECT EXISTS (SELECT 1 FROM fans WHERE creator_id = @id AND platform_fan_id IN (@accountId, 'handle:' || @name))
       OR EXISTS (SELECT 1 FROM fans WHERE creator_id = @id AND ${hasHandle(name)})`,
      { id, accountId: toText(accountId), name },
    ) === 1
  );
};

interface Account {
  accountId: string;
  /** Empty when Fansly didn't tell. */
  handle: string;
  now: string;
}

function keepAccount(db: Writer, creator: CreatorRow, { accountId, handle, now }: Account) {
  db.run('UPDATE creators SET account_id = ?, updated_at = ? WHERE id = ?', [accountId, now, creator.id]);
  // Another account has another income, of which nothing has been told yet. Until now it may have been anybody’s.
  if (creator.account_id !== accountId) {
    db.run('DELETE FROM revenue_coverage WHERE creator_id = ?', [creator.id]);
  }
  if (!handle || creator.handle === `@${handle}`) return;
  const slug = handle.toLowerCase();
  db.run(
    `UPDATE creators SET handle = @handle,
       display_name = IIF(TRIM(display_name) <> '' AND display_name IS NOT handle, display_name, @slug)
     WHERE id = @id`,
    { id: creator.id, handle: `@${handle}`, slug },
  );
  // Where an archived creator still has the name's identity, this one keeps her own.
  db.run(
    `UPDATE OR IGNORE creators SET platform_creator_id = @identity
     WHERE id = @id AND platform_creator_id LIKE 'handle:%'`,
    { id: creator.id, identity: `handle:${slug}` },
  );
}
