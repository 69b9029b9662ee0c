/** For how long tests on a real browser wait. A busy machine is slow, and only a failure takes this time. */
export const patient = { timeout: 60_000, interval: 50 };
