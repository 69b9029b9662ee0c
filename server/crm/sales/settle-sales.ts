import type { Settlement } from '../../store/settlement.ts';
import type { EventRow, FanRow, PpvOfferRow } from '../../store/rows.ts';
import { fansNamed, hasHandle, nameInId } from '../fans/fan-identity.ts';
import { joinNamesake } from '../fans/fans.ts';
import { settleOffers } from './attribution.ts';
import { confirmFromStoredMessage } from './offers.ts';
import { giveTo } from './purchases-twin.ts';

/**
 * One machine knew a fan by the handle alone, and the other by the account. Handles are Fansly's own, one for each
 * account; what people call themselves joins nobody.
 */
export const settleBuyers: Settlement = {
  name: 'buyers known by name',
  settle(db, agencyId) {
    const named = db.all<FanRow>(
      `SELECT f.* FROM fans f JOIN creators c ON c.id = f.creator_id
       WHERE c.agency_id = ? AND f.platform = 'fansly' AND f.platform_fan_id LIKE 'handle:%'`,
      [agencyId],
    );
    for (const namesake of named) {
      const { id, creator_id: creatorId } = namesake;
      const name = nameInId(namesake.platform_fan_id);
      const [account, ...others] = db.all<{ id: number }>(
        `SELECT id FROM fans WHERE creator_id = @creatorId AND ${hasHandle(name)}
           AND platform_fan_id NOT LIKE 'handle:%' LIMIT 2`,
        { creatorId, name },
      );
      // Where somebody else is called so, nobody can say whom a notice has meant.
      const isOnly = fansNamed(db, creatorId, [name]).every((fan) => [id, account?.id].includes(fan.id));
      if (!account || others.length > 0 || !isOnly) continue;
      for (const event of db.all<EventRow>('SELECT * FROM events WHERE fan_id = ?', [id]))
        giveTo(db, event, account.id);
      joinNamesake(db, id, account.id);
    }
  },
};

/** How far back offers are looked at, counted from the newest one. */
const RECENT = '-45 days';

/** An offer of one machine may have its message or its sale on the other. */
export const settleAgencyOffers: Settlement = {
  name: 'offers and sales',
  settle(db, agencyId) {
    const recent = `(SELECT date(MAX(created_at), '${RECENT}') FROM ppv_offers WHERE agency_id = @agencyId)`;
    const prepared = db.all<PpvOfferRow>(
      `SELECT * FROM ppv_offers o
       WHERE agency_id = @agencyId AND status = 'prepared' AND sent_at IS NULL AND fan_id IS NOT NULL
         AND created_at >= ${recent}`,
      { agencyId },
    );
    for (const offer of prepared) confirmFromStoredMessage(db, offer);

    const open = db.all<{ creatorId: number; fanId: number; at: string }>(
      `SELECT DISTINCT o.creator_id AS creatorId, o.fan_id AS fanId, e.created_at AS at
       FROM ppv_offers o JOIN events e ON e.fan_id = o.fan_id AND e.creator_id = o.creator_id
         LEFT JOIN ppv_offers taken ON taken.purchase_event_id = e.id
       WHERE o.agency_id = @agencyId AND o.status = 'sent' AND o.sent_at >= ${recent}
         AND e.created_at >= datetime(o.sent_at, '-1 day') AND e.amount_cents > 0
         AND (taken.id IS NULL OR taken.attribution_confidence = 'medium' OR taken.fan_id <> e.fan_id)`,
      { agencyId },
    );
    for (const sale of open) settleOffers(db, sale);
  },
};
