/** Something that happened to a fan. */
interface FanMoment {
  fanId: number | null;
  /** Milliseconds. */
  at: number;
}

export interface Placed<Moment> {
  moment: Moment;
  /** 1 for the fan's first in the period. */
  position: number;
  /** Since the fan's previous one; the first has none. */
  minutesSincePrevious?: number;
}

/** Gives each fan's offers or purchases their place in the order in which they came. Takes the newest first. */
export function placeInSequence<Moment extends FanMoment>(moments: readonly Moment[]): Placed<Moment>[] {
  const latest = new Map<number, { position: number; at: number }>();
  return moments
    .filter(({ fanId }) => fanId !== null)
    .reverse()
    .map((moment) => {
      const previous = latest.get(moment.fanId!);
      const position = (previous?.position ?? 0) + 1;
      latest.set(moment.fanId!, { position, at: moment.at });
      return {
        moment,
        position,
        ...(previous && { minutesSincePrevious: (moment.at - previous.at) / 60_000 }),
      };
    });
}

/** "1", "2" … and the last step with a plus for all that follow. */
export const stepOf = (position: number, last: number): string =>
  position < last ? String(position) : `${last}+`;

export interface WaitingTime {
  id: string;
  label: string;
  belowMinutes: number;
}

export const waitingTime = <Time extends WaitingTime>(times: readonly Time[], minutes: number): Time =>
  times.find(({ belowMinutes }) => minutes < belowMinutes)!;
