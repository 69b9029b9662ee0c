import { TextInput, type TextInputProps } from '@mantine/core';
import { useState } from 'react';

interface DefaultFieldProps extends Omit<TextInputProps, 'value' | 'onChange' | 'onBlur'> {
  value: string;
  /** What counts while the field is empty. It shows once the field is left, or nobody could type anew. */
  fallback: string;
  onType: (text: string) => void;
}

export function DefaultField({ value, fallback, onType, ...props }: DefaultFieldProps) {
  const [typed, setTyped] = useState<string>();
  return (
    <TextInput
      {...props}
      value={typed ?? (value || fallback)}
      onChange={(event) => {
        setTyped(event.target.value);
        onType(event.target.value);
      }}
      onBlur={() => setTyped(undefined)}
    />
  );
}
