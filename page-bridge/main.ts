/** Runs in every Fansly page that the shell shows, ahead of the page's own scripts and in a world of its own. */
import { systemClock } from '../shared/clock.ts';
import { fanslySite } from '../shared/fansly/site.ts';
import type { PageHost } from '../shared/page-host.ts';
import { behindAccountGate } from './account-gate.ts';
import { startBridge } from './bridge.ts';

declare const pageHost: PageHost;

const context = behindAccountGate({
  window,
  document,
  clock: systemClock,
  random: Math.random,
  storage: { local: localStorage, session: sessionStorage },
  fetch: (...request) => fetch(...request),
  site: fanslySite,
  shell: pageHost,
  log: (message, ...details) => console.log(`[dovra] ${message}`, ...details),
});
startBridge(context);
