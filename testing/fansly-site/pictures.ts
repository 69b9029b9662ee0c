import { plainIcon } from '../../desktop/platform/chromium/plain-icon.ts';

export const plainPicture = (size: number): Buffer => plainIcon(size, [0x66, 0x88, 0xbb]);

/** A square bitmap in which no two points are alike. Browsers see by themselves what kind of picture it is. */
export function noise(size: number): Buffer {
  const [header, rowBytes] = [54, Math.ceil((size * 3) / 4) * 4];
  const picture = Buffer.alloc(header + rowBytes * size);
  picture.write('BM');
  picture.writeUInt32LE(picture.length, 2);
  picture.writeUInt32LE(header, 10);
  picture.writeUInt32LE(40, 14);
  picture.writeInt32LE(size, 18);
  picture.writeInt32LE(size, 22);
  picture.writeUInt16LE(1, 26);
  picture.writeUInt16LE(24, 28);
  let state = 9;
  for (let at = header; at < picture.length; at++) picture[at] = state = (state * 75 + 74) % 65_537;
  return picture;
}
