/** Opens blank pages in the host document, each found again by the address it starts with. */
import { randomUUID } from 'node:crypto';
import type { FrameKind } from './client/host-protocol.ts';
import type { Connection, ProtocolSession } from './connection.ts';
import type { Host } from './host.ts';
import type { Targets } from './targets.ts';

export interface Frame {
  id: string;
  targetId: string;
  session: ProtocolSession;
  remove(): Promise<void>;
}

export interface FrameRequest {
  kind: FrameKind;
  /** The name of the session, without `persist:`. */
  partition: string;
  width: number;
  height: number;
  id?: string;
}

export class Frames {
  constructor(
    readonly host: Host,
    private readonly connection: Connection,
    private readonly targets: Targets,
  ) {}

  async open({ id = randomUUID(), partition, ...options }: FrameRequest): Promise<Frame> {
    const remove = () => this.host.call('removeFrame', id).catch(() => undefined);
    await this.host.call('createFrame', { id, partition: `persist:${partition}`, ...options });
    try {
      const { targetId } = await this.targets.find(({ url }) => url === `about:blank#${id}`);
      return { id, targetId, session: await this.connection.attach(targetId), remove };
    } catch (error) {
      await remove();
      throw error;
    }
  }

  /** The page that a pop-up's frame has taken over from its opener. */
  async openedBy(
    opener: string,
    known: (targetId: string) => boolean,
  ): Promise<Omit<Frame, 'id' | 'remove'>> {
    const fits = (target: { type: string; targetId: string; openerId?: string }) =>
      target.type === 'webview' && target.openerId === opener && !known(target.targetId);
    const { targetId } = await this.targets.find(fits);
    return { targetId, session: await this.connection.attach(targetId) };
  }
}
