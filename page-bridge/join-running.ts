/** Who asks while the work runs gets that very run's result, whatever they asked with. */
export function joinRunning<Args extends unknown[], Result>(
  work: (...args: Args) => Promise<Result>,
): (...args: Args) => Promise<Result> {
  let running: Promise<Result> | null = null;
  return (...args) => (running ??= work(...args).finally(() => (running = null)));
}
