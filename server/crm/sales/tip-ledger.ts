/**
 * Fansly's ledger tells every tip of a fan, but not which of them a toast or a notification has told already. Where Fansly
 * gives tips no number, equal ones can't be told apart, so they are counted: each booked tip takes its place in the
 * ledger, and what is left there was lost.
 *
 * A tip counted twice would stay so, while one that is missed comes with a later reading. So in doubt a booked tip takes
 * a place.
 */
export interface ToldTip {
  /** One row of the ledger keeps its id, also when it grows. */
  id: string;
  type: 'tip' | 'live';
  amountCents: number;
  paidAt: number;
}

export interface BookedTip {
  sourceHash: string;
  /** Infinite where the currency is another than the ledger's. */
  amountCents: number;
  paidAt: number;
  /** False for a tip of somebody of whom only this fan's name is known. */
  isTheirs: boolean;
  /** False for a purchase of which nobody has seen what was bought: a notification doesn't always name a tip as one. */
  isTip: boolean;
}

export interface TipCount<Booked> {
  /** What nobody has booked. */
  lost: (ToldTip & { sourceHash: string })[];
  /** Tips that were booked under the fan's name alone. */
  found: Booked[];
}

const day = 86_400_000;
/** As far as the clocks of two machines may disagree. */
const CLOCKS_MS = 15 * 60_000;
/** By then the ledger tells a new tip. */
const LEDGER_DELAY_MS = 10 * 60_000;

/** Fansly may sum up an hour or a day. No single tip is paid on the dot of one. */
export const isSum = ({ paidAt }: Pick<ToldTip, 'paidAt'>): boolean => paidAt % (30 * 60_000) === 0;

/** Whether a tip that was seen at `paidAt` may be the one that the ledger tells. */
export const isSameTime = (told: Pick<ToldTip, 'paidAt'>, paidAt: number): boolean =>
  Math.abs(told.paidAt - paidAt) <= (isSum(told) ? day : CLOCKS_MS);

export function countTips<Booked extends BookedTip>(
  told: readonly ToldTip[],
  booked: readonly Booked[],
  readAt: number,
): TipCount<Booked> {
  const places = told.map((tip) => ({ tip, left: tip.amountCents, isOpen: false, named: 0 }));
  type Place = (typeof places)[number];
  const placeOf = new Map(places.map((place) => [place.tip.id, place]));
  const found: Booked[] = [];
  let free = booked.filter(({ sourceHash, amountCents }) => {
    const place = placeOf.get(rowOf(sourceHash));
    if (place) {
      place.left -= amountCents;
      place.named += 1;
    }
    return !place;
  });

  const apart = ({ tip }: Place, { paidAt }: Booked) => Math.abs(tip.paidAt - paidAt);
  const isEqual = ({ tip, left }: Place, one: Booked) =>
    left === one.amountCents && isSameTime(tip, one.paidAt);
  /** Those that are sure of their place come first. */
  const claims: ((place: Place, one: Booked) => boolean)[] = [
    (place, one) => one.isTheirs && one.isTip && isEqual(place, one),
    (place, one) => one.isTip && isEqual(place, one),
    isEqual,
    ({ left }, one) => one.isTheirs && one.isTip && left === one.amountCents,
    ({ tip, left }, one) => left >= one.amountCents && (isSum(tip) || (one.isTheirs && one.isTip)),
    (_place, one) => one.isTheirs && one.isTip,
  ];
  for (const [rank, claim] of claims.entries()) {
    const pairs = free.flatMap((one) =>
      places
        .filter((place) => apart(place, one) <= day && place.left > 0 && claim(place, one))
        .map((place) => ({ place, one })),
    );
    const placed = new Set<Booked>();
    for (const { place, one } of pairs.sort((a, b) => apart(a.place, a.one) - apart(b.place, b.one))) {
      if (placed.has(one) || place.left <= 0 || !claim(place, one)) continue;
      placed.add(one);
      place.left -= one.amountCents;
      // It may have another place, which the ledger doesn't tell yet.
      if (rank > 3 && one.paidAt > readAt - LEDGER_DELAY_MS) place.isOpen = true;
      if (!one.isTheirs) found.push(one);
    }
    free = free.filter((one) => !placed.has(one));
  }

  const lost = places
    .filter(({ left, isOpen }) => left > 0 && !isOpen)
    .map(({ tip, left, named }) => ({
      ...tip,
      amountCents: left,
      sourceHash: named ? `${tip.id}:${named + 1}` : tip.id,
    }));
  return { lost, found };
}

/** The row that a tip was booked by. What a row has grown by since is numbered behind its id. */
const rowOf = (sourceHash: string): string => sourceHash.split(':').slice(0, 4).join(':');
