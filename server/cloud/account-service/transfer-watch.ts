import type { Clock } from '../../base/clock.ts';

/** Systems take so much of what is sent before the line has carried it. */
const onItsWay = 4_000_000;
const pieceSize = 128 * 1024;

/** Calls `giveUp` once nothing has moved for that long, however long the whole takes. */
export function watchMovement(clock: Clock, stillMs: number, giveUp: () => void) {
  let patienceMs = stillMs;
  let movedAt = clock.steady();
  const wait = (ms: number) =>
    clock.after(ms, () => {
      const leftMs = movedAt + patienceMs - clock.steady();
      if (leftMs > 0) timer = wait(leftMs);
      else giveUp();
    });
  let timer = wait(stillMs);
  return {
    moved: () => {
      movedAt = clock.steady();
      patienceMs = stillMs;
    },
    /** The answer can't come before the line has carried the rest, which takes as long as the last part of this size. */
    sent: (lastPartMs: number) => {
      movedAt = clock.steady();
      patienceMs = stillMs + lastPartMs;
    },
    end: () => timer.cancel(),
  };
}

/** The same content, and word of each piece that is taken from it. */
export const tellPieces = (
  content: ReadableStream<Uint8Array>,
  onPiece: (bytes: number) => void,
): ReadableStream<Uint8Array> =>
  content.pipeThrough(
    new TransformStream<Uint8Array, Uint8Array>({
      transform(piece, output) {
        onPiece(piece.length);
        output.enqueue(piece);
      },
    }),
  );

/** A body that tells how it leaves: `moved` with each piece, and `sent` with the last one. */
export function departing(
  body: Blob,
  clock: Clock,
  movement: Pick<ReturnType<typeof watchMovement>, 'moved' | 'sent'>,
  onSent: (bytes: number) => void = () => {},
): ReadableStream<Uint8Array> {
  let sent = 0;
  let lastPartSince = clock.steady();
  return new ReadableStream<Uint8Array>(
    {
      // It is asked for the next piece when the line has room for it. The blob's own stream may give all of it at once.
      async pull(output) {
        const piece = body.slice(sent, sent + pieceSize);
        output.enqueue(new Uint8Array(await piece.arrayBuffer()));
        if (sent + onItsWay < body.size) lastPartSince = clock.steady();
        sent += piece.size;
        onSent(sent);
        if (sent < body.size) return movement.moved();
        movement.sent(clock.steady() - lastPartSince);
        output.close();
      },
    },
    { highWaterMark: 0 },
  );
}
