import { clockSlackMs } from './offer-match.ts';

/**
 * One sale reaches the service up to twice: live, as the buyer pays, and as a message that is read from the chat later
 * and shown there as paid. A message carries the time at which it was sent, so the payment lies between that and the
 * reading, by any number of days.
 *
 * Which live report belongs to which message is often open, how many sales there are isn't: as many as there are
 * reports, less the pairs that can be made of them. A report that makes one pair more possible tells of a sale that
 * is known already, in whatever order they come.
 */
export interface LiveReport {
  paidAt: number;
  fanId: number | null;
  /** The name in the notice, when nothing else told who paid: a handle or a display name. */
  buyerName: string;
  media: NamedMedia;
}

export interface MessageReport {
  /** When it can have been paid at the earliest and at the latest. */
  from: number;
  until: number;
  fanId: number | null;
  buyerNames: readonly string[];
  media: NamedMedia;
}

/** What a report calls the media that were bought. A file has an id of its own, other than that of its use in posts. */
export interface NamedMedia {
  contents: readonly string[];
  files: readonly string[];
}

export interface Sale {
  live?: LiveReport;
  message?: MessageReport;
}

/** The known sales, best first, one of which the new report tells of too; none when it is a sale of its own. */
export function findSameSale<Known extends Sale>(known: readonly Known[], report: Sale): Known | undefined {
  const sides = report.live
    ? ({ mine: 'live', other: 'message' } as const)
    : ({ mine: 'message', other: 'live' } as const);
  const free = known.filter((sale) => !sale[sides.mine]);
  if (free.length === 0) return undefined;
  const fits = (a: Sale, b: Sale) =>
    sides.mine === 'live' ? canBeOne(a.live!, b.message!) : canBeOne(b.live!, a.message!);
  const others = known.filter((sale) => sale[sides.other]);

  /** For each of the others, the report of my kind that it is paired with for now. */
  const pairs = new Map<Sale, Sale>();
  const pair = (one: Sale, tried: Set<Sale>): boolean =>
    others.some((other) => {
      if (tried.has(other) || !fits(one, other)) return false;
      tried.add(other);
      const rival = pairs.get(other);
      if (rival && !pair(rival, tried)) return false;
      pairs.set(other, one);
      return true;
    });
  for (const sale of known) if (sale[sides.mine]) pair(sale, new Set());
  if (!pair(report, new Set())) return undefined;

  const worth = (sale: Known) => {
    const live = (report.live ?? sale.live)!;
    const message = (report.message ?? sale.message)!;
    return [
      canBeOne(live, message),
      shareMedium(live.media, message.media),
      live.fanId === message.fanId,
      -Math.abs(live.paidAt - message.from),
    ].map(Number);
  };
  const ranked = free.map((sale) => ({ sale, worth: worth(sale) }));
  ranked.sort((a, b) => b.worth.map((value, i) => value - a.worth[i]!).find(Boolean) ?? 0);
  return ranked[0]!.sale;
}

const canBeOne = (live: LiveReport, message: MessageReport): boolean =>
  live.paidAt >= message.from - clockSlackMs &&
  live.paidAt <= message.until + clockSlackMs &&
  (live.fanId === message.fanId || message.buyerNames.includes(live.buyerName)) &&
  (shareMedium(live.media, message.media) || !areComparable(live.media, message.media));

const shareMedium = (a: NamedMedia, b: NamedMedia): boolean => {
  const named = [...b.contents, ...b.files];
  return [...a.contents, ...a.files].some((id) => named.includes(id));
};

/** Whether both name media in the same kind of id, so that different ids mean different media. */
const areComparable = (a: NamedMedia, b: NamedMedia): boolean =>
  (a.contents.length > 0 && b.contents.length > 0) || (a.files.length > 0 && b.files.length > 0);
