import { useState, type ReactNode } from 'react';

interface ThumbnailProps {
  path: string | null | undefined;
  alt: string;
  /** Stands where there is no picture, or no more: Fansly's addresses expire. */
  children: ReactNode;
}

export function Thumbnail({ path, alt, children }: ThumbnailProps) {
  const [broken, setBroken] = useState('');
  if (!path || path === broken) return children;
  return (
    <img
      src={path}
      alt={alt}
      loading="lazy"
      referrerPolicy="no-referrer"
      draggable={false}
      onError={() => setBroken(path)}
    />
  );
}
