import type { CloudStandIn } from '../../../testing/cloud/stand-in.ts';
import type { SharedTime } from '../../../testing/shared-time.ts';
import type { Machine, Random } from './agency.ts';

const minute = 60_000;

/** What befalls machines, their clocks and their lines, every now and then. */
export function happen(agency: {
  random: Random;
  machines: readonly Machine[];
  cloud: CloudStandIn;
  time: SharedTime;
}): void {
  const { random, machines, cloud, time } = agency;
  const machine = machines[random(machines.length)]!;
  const troubles = [
    () => cloud.next('PUT /desktop-state', { drop: 'after' }),
    () => cloud.next('PUT /desktop-state', { status: 503 }),
    () => (machine.lineSpeed = 1000 * (1 + random(8))),
    () => (machine.lineSpeed = Infinity),
    () => {
      machine.isCutOff = true;
      void time.sleep((random(4) * minute) / 2).then(() => (machine.isCutOff = false));
    },
    () => {
      // Somebody sets the clock, and the shell compares it with Fansly's again.
      machine.clock.turn((random(20) - 10) * minute);
      const aheadMs = time.now() - machine.clock.millis();
      void machine.service.shell.post('/api/internal/fansly-clock', { aheadMs }).catch(() => undefined);
    },
  ];
  troubles[random(40)]?.();
}
