import { TextInput } from '@mantine/core';
import { useState } from 'react';

interface ListFieldProps {
  label: string;
  placeholder?: string;
  items: string[];
  parse: (text: string) => string[];
  separator: string;
  onChange: (items: string[]) => void;
}

/** A list in one line of text. While it is being typed the text stays as typed, or no comma could ever follow a word. */
export function ListField({ label, placeholder, items, parse, separator, onChange }: ListFieldProps) {
  const [typed, setTyped] = useState<string>();
  return (
    <TextInput
      label={label}
      placeholder={placeholder}
      value={typed ?? items.join(separator)}
      onChange={(event) => {
        setTyped(event.target.value);
        onChange(parse(event.target.value));
      }}
      onBlur={() => setTyped(undefined)}
    />
  );
}
