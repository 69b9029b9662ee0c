/** Everything is measured as a ratio within one run, since the machine differs from run to run. */
export interface Result {
  name: string;
  ratio: number;
  /** The ratio that must hold; without one the number is for the reader. */
  limit?: { atMost: number } | { atLeast: number };
  /** The two medians, or whatever explains the ratio. */
  details: string;
}

type Work = () => unknown;

/**
 * Runs two pieces of work in turn, so that both meet the same moods of the machine, and returns the median
 * milliseconds of each.
 */
async function interleave(
  first: Work,
  second: Work,
  { rounds = 40, warmUp = 5 } = {},
): Promise<[number, number]> {
  const times: [number[], number[]] = [[], []];
  for (let round = -warmUp; round < rounds; round++) {
    for (const [index, work] of [first, second].entries()) {
      const start = performance.now();
      await work();
      if (round >= 0) times[index]!.push(performance.now() - start);
    }
  }
  return [median(times[0]), median(times[1])];
}

export function median(numbers: number[]): number {
  const sorted = numbers.toSorted((a, b) => a - b);
  return sorted[Math.floor(sorted.length / 2)]!;
}

/** How much slower the first is than the second. */
export async function compare(
  name: string,
  limit: Result['limit'],
  first: Work,
  second: Work,
  options?: { rounds?: number; warmUp?: number },
): Promise<Result> {
  const [a, b] = await interleave(first, second, options);
  return { name, ratio: a / b, limit, details: `${a.toFixed(2)} ms against ${b.toFixed(2)} ms` };
}

export function holds({ ratio, limit }: Result): boolean {
  if (!limit) return true;
  return 'atMost' in limit ? ratio <= limit.atMost : ratio >= limit.atLeast;
}
