import { Button, type ButtonProps } from '@mantine/core';
import type { ComponentProps } from 'react';

interface WorkButtonProps extends ButtonProps, Omit<ComponentProps<'button'>, keyof ButtonProps> {
  /** The button's work is under way: another press does nothing. */
  busy: boolean;
}

/** A button whose work takes a while. A disabled one would lose the keyboard's focus meanwhile; this one keeps it. */
export function WorkButton({ busy, onClick, ...button }: WorkButtonProps) {
  return (
    <Button
      {...button}
      aria-disabled={busy || undefined}
      data-disabled={busy || undefined}
      // Enter in a form's field presses its button as well, so this also holds back a second submission.
      onClick={busy ? (event) => event.preventDefault() : onClick}
    />
  );
}
