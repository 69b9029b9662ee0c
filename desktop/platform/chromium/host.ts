/** The platform's handle on the host document: typed calls into it, and its events. */
import { Emitter } from '../events.ts';
import hostScript from './client/host-document.ts?script';
import type { HostDocument, HostEvent } from './client/host-protocol.ts';
import type { ProtocolSession } from './connection.ts';
import { LAUNCH_TIMEOUT_MS } from './host-app.ts';

type HostEvents = { [Type in HostEvent['type']]: Extract<HostEvent, { type: Type }> };

export class Host extends Emitter<HostEvents> {
  #document = '';

  constructor(readonly session: ProtocolSession) {
    super();
    session.on('Runtime.bindingCalled', ({ payload }) => {
      const event = JSON.parse(payload) as HostEvent;
      this.emit(event.type, event as never);
    });
  }

  async start(): Promise<void> {
    await Promise.all([
      this.session.send('Page.enable'),
      this.session.send('Runtime.enable'),
      this.session.send('Runtime.addBinding', { name: 'dovraHostEvent' }),
      // A minimised window would stop every page in it.
      this.session.send('Emulation.setFocusEmulationEnabled', { enabled: true }),
    ]);
    await this.#documentLoaded();
    // As if the user had touched the window: only then is the platform asked before it closes.
    const expression = `${hostScript};dovraHost`;
    const { result, exceptionDetails } = await this.session.send('Runtime.evaluate', {
      expression,
      userGesture: true,
    });
    if (exceptionDetails || !result.objectId) {
      throw new Error(`The host document failed: ${exceptionDetails?.exception?.description ?? result.type}`);
    }
    this.#document = result.objectId;
  }

  async call<Name extends keyof HostDocument>(
    name: Name,
    ...args: Parameters<HostDocument[Name]>
  ): Promise<Awaited<ReturnType<HostDocument[Name]>>> {
    const { result, exceptionDetails } = await this.session.send('Runtime.callFunctionOn', {
      objectId: this.#document,
      functionDeclaration: 'function (name, ...args) { return this[name](...args); }',
      arguments: [name, ...args].map((value: unknown) => ({ value })),
      awaitPromise: true,
      returnByValue: true,
      userGesture: true,
    });
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
    return result.value as Awaited<ReturnType<HostDocument[Name]>>;
  }

  /** Calls without waiting; of a window that has gone nothing more is expected. */
  tell<Name extends keyof HostDocument>(name: Name, ...args: Parameters<HostDocument[Name]>): void {
    this.call(name, ...args).catch(() => undefined);
  }

  async #documentLoaded() {
    const loaded = this.session.next('Page.loadEventFired', () => true, LAUNCH_TIMEOUT_MS);
    const { result } = await this.session.send('Runtime.evaluate', { expression: 'document.readyState' });
    if (result.value === 'complete') return void loaded.catch(() => undefined);
    await loaded;
  }
}
