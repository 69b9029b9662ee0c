/** Who asks while the work runs gets that very run's result, whatever they asked with. */
export function joinRunning<Args extends unknown[], Result>(
  work: (...args: Args) => Promise<Result>,
): (...args: Args) => Promise<Result> {
  const join = joinRunningFor((_: 'one', ...args: Args) => work(...args));
  return (...args) => join('one', ...args);
}

/** The same for each key: work for others runs beside it. */
export function joinRunningFor<Key, Args extends unknown[], Result>(
  work: (key: Key, ...args: Args) => Promise<Result>,
): (key: Key, ...args: Args) => Promise<Result> {
  const running = new Map<Key, Promise<Result>>();
  return (key, ...args) => {
    const joined = running.get(key);
    if (joined) return joined;
    const started = work(key, ...args).finally(() => running.delete(key));
    running.set(key, started);
    return started;
  };
}
