/**
 * Watches a service that the shell uses without having started it. Once it has ended, its port is free for anybody, so the
 * address counts as nobody's until a service there has proved itself anew.
 */
import { connect, type Socket } from 'node:net';
import type { Clock, Timer } from '../../shared/clock.ts';

const LOOK_MS = 1_000;
/** A service that is there proves itself at once. */
const PROOF_MS = 500;

interface ReusedServiceOptions {
  port: number;
  clock: Pick<Clock, 'after'>;
  isOurs: () => Promise<boolean>;
  /** The service has ended, or one has proved itself in its place. */
  onChange: (isThere: boolean) => void;
}

export function watchReusedService({ port, clock, isOurs, onChange }: ReusedServiceOptions): Timer {
  let isThere = true;
  let stopped = false;
  let line: Socket | undefined;
  let next: Timer | undefined;

  /** The system cuts this connection in the moment in which the service ends; a service does so too after a minute. */
  function hold() {
    line = connect(port, '127.0.0.1').unref();
    line.on('error', () => undefined).on('close', () => void look());
  }

  async function look() {
    if (stopped) return;
    const tooLate = new Promise<false>((resolve) => void clock.after(PROOF_MS, () => resolve(false)));
    const ours = await Promise.race([isOurs(), tooLate]);
    if (stopped) return;
    if (ours !== isThere) onChange(ours);
    isThere = ours;
    if (ours) hold();
    else next = clock.after(LOOK_MS, () => void look());
  }

  hold();
  return {
    cancel() {
      stopped = true;
      next?.cancel();
      line?.destroy();
    },
  };
}
