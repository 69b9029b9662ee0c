/** A whole number within the limits; the usual one in place of none. */
export function clamp(value: unknown, least: number, most: number, usual: number): number {
  const number = Math.trunc(Number(value ?? usual));
  return Math.min(most, Math.max(least, Number.isFinite(number) ? number : usual));
}
