import type { RequestHandler } from 'express';
import { clockAheadHeader } from '../../shared/accounts.ts';
import { refuse } from '../base/errors.ts';
import type { FanslyClock } from '../base/fansly-clock.ts';
import { recordOf } from '../base/values.ts';

/** The desktop shell tells how far Fansly's clock is ahead of this computer's. */
export function fanslyClockRoute(fanslyClock: Pick<FanslyClock, 'tell'>): RequestHandler {
  return (request, response) => {
    if (!fanslyClock.tell(recordOf(request.body).aheadMs)) refuse(400, 'aheadMs must be a length of time');
    response.json({ ok: true });
  };
}

/** The window compares the records' times with the present, and has only this computer's clock for that. */
export function tellClockAhead(fanslyClock: Pick<FanslyClock, 'aheadMs'>): RequestHandler {
  return (_request, response, next) => {
    response.set(clockAheadHeader, String(fanslyClock.aheadMs()));
    next();
  };
}
