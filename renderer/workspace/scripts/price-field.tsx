import { TextInput } from '@mantine/core';
import { useState } from 'react';
import { formatCents } from '../../shell/format.ts';
import { useTexts } from '../../shell/texts/texts.tsx';
import styles from './price-field.module.css';
import { formatPriceInput, parsePriceCents, stepPrice } from './price.ts';

interface ScriptPriceFieldProps {
  cents: number;
  onChangeCents: (cents: number) => void;
  label?: string;
}

export function ScriptPriceField({ cents, onChangeCents, label }: ScriptPriceFieldProps) {
  const { t } = useTexts();
  // While it means the price, what was typed stays as it was typed.
  const [typed, setTyped] = useState<string | null>(null);
  const shown = typed !== null && parsePriceCents(typed) === cents ? typed : formatPriceInput(cents);
  const step = (direction: 1 | -1, symbol: string, name: string) => {
    const next = stepPrice(cents, direction);
    return (
      <button
        type="button"
        aria-label={`${name}: ${formatCents(next)}`}
        onClick={() => {
          setTyped(null);
          onChangeCents(next);
        }}
      >
        {symbol}
      </button>
    );
  };
  return (
    <TextInput
      className={styles.price}
      label={label ?? t('scriptRequirePurchase')}
      inputMode="decimal"
      autoComplete="off"
      leftSection="$"
      rightSection={
        <span className={styles.steps}>
          {step(1, '▲', t('scriptIncreasePrice'))}
          {step(-1, '▼', t('scriptDecreasePrice'))}
        </span>
      }
      value={shown}
      onChange={({ currentTarget }) => {
        setTyped(currentTarget.value);
        onChangeCents(parsePriceCents(currentTarget.value));
      }}
      onBlur={() => setTyped(null)}
    />
  );
}
