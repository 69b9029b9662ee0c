import type { Bounds } from '../platform/platform.ts';

const share = 0.86;
const within = (value: number, least: number, most: number) => Math.min(Math.max(value, least), most);

/** A comfortable window in the middle of the free part of the screen, for the way out of full screen. */
export function professionalWindowedBounds(workArea: Bounds): Bounds {
  const width = within(Math.round(workArea.width * share), 960, 1440);
  const height = within(Math.round(workArea.height * share), 620, 900);
  return {
    left: Math.round(workArea.left + (workArea.width - width) / 2),
    top: Math.round(workArea.top + (workArea.height - height) / 2),
    width,
    height,
  };
}
