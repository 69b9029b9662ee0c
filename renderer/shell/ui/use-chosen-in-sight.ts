import { useLayoutEffect, useRef, type RefObject } from 'react';

/** For a list that scrolls: brings the chosen button into sight, which may have been chosen on another screen. */
export function useChosenInSight(): RefObject<HTMLDivElement | null> {
  const list = useRef<HTMLDivElement>(null);
  const seen = useRef<Element>(null);
  useLayoutEffect(() => {
    const chosen = list.current?.querySelector('[aria-current="true"], [aria-pressed="true"]') ?? null;
    if (chosen !== seen.current) chosen?.scrollIntoView({ block: 'nearest' });
    seen.current = chosen;
  });
  return list;
}
