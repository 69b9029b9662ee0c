import type { ComponentProps } from 'react';
import type { Icon } from '../../shell/ui/icons.ts';

/** The sign of the Fansly workspace. */
export const FanslyRailLogo = (({ size = 24 }: ComponentProps<Icon>) => (
  <svg width={size} height={size} viewBox="0 0 48 48" fill="currentColor" aria-hidden="true">
    <path
      opacity=".92"
      d="M24 42.5 6.9 25.6a11.2 11.2 0 0 1 0-15.9 11.3 11.3 0 0 1 16 0L24 10.8l1.1-1.1a11.3 11.3 0 0 1 16 0 11.2 11.2 0 0 1 0 15.9Z"
    />
    <circle cx="24" cy="23" r="7.2" fill="#fff" />
    <circle cx="24" cy="23" r="3.8" />
  </svg>
)) as Icon;
