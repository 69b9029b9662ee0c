/*
 * Renders a link to one of two legal pages, looking up its address in productLinks by key.
 */
import type { ReactNode } from 'react';
import { productLinks } from '../../../shared/product.ts';

/** Opens in the system's browser. */
export function LegalLink({ to, children }: { to: 'terms' | 'privacy'; children: ReactNode }) {
  return (
    <a href={productLinks[to]} target="_blank" rel="noopener noreferrer">
      {children}
    </a>
  );
}
