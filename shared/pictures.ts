/** A picture in the place of its address. */
export const isPicture = (value: unknown): value is string =>
  typeof value === 'string' && /^data:(image|video)\//i.test(value);

/**
 * The same with an empty text for each picture in it. One weighs as much as thirty sales, and each of the agency's
 * machines would carry it with every change.
 */
export function withoutPictures<Value>(value: Value): Value {
  const strip = (part: unknown): unknown => {
    if (isPicture(part)) return '';
    if (Array.isArray(part)) return part.map(strip);
    if (typeof part !== 'object' || part === null) return part;
    return Object.fromEntries(Object.entries(part).map(([name, member]) => [name, strip(member)]));
  };
  return strip(value) as Value;
}
