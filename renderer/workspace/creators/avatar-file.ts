/**
 * Shrinks a chosen image file in the browser and re-encodes it as a JPEG data URL. The file is
 * read, decoded to learn its size, drawn onto a canvas scaled by avatarSize, and exported from
 * there.
 */
const longestSide = 640;

/** How large a picture is stored: never larger than it was. */
export function avatarSize(width: number, height: number): [width: number, height: number] {
  // 1280 × 960 gives 0.5 and so 640 × 480; 300 × 200 stays as it is because the scale is capped at
  // 1.
  const scale = Math.min(1, longestSide / Math.max(width, height));
  // A very narrow side would round to 0 and leave a canvas without pixels: 5000 × 2 becomes 640 ×
  // 1.
  const side = (length: number) => Math.max(1, Math.round(length * scale));
  return [side(width), side(height)];
}

/** A chosen picture, small enough to travel in the creator's record. */
export async function readAvatarFile(file: File): Promise<string> {
  const source = await readDataUrl(file);
  const image = new Image();
  image.src = source;
  // The natural size is not known until the image has loaded, so the canvas has to wait for this.
  await image.decode().catch(() => {
    throw new Error('Could not process the profile image');
  });
  const canvas = document.createElement('canvas');
  // Setting a canvas's size clears it, so this must come before the drawing.
  [canvas.width, canvas.height] = avatarSize(image.naturalWidth, image.naturalHeight);
  canvas.getContext('2d')!.drawImage(image, 0, 0, canvas.width, canvas.height);
  // JPEG has no transparency, so see-through parts of a picture come out black.
  return canvas.toDataURL('image/jpeg', 0.82);
}

const readDataUrl = (file: File) =>
  new Promise<string>((resolve, reject) => {
    const reader = new FileReader();
    reader.onload = () => resolve(reader.result as string);
    reader.onerror = () => reject(new Error('Could not read the profile image'));
    reader.readAsDataURL(file);
  });
