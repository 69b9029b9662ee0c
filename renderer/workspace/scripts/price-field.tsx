/*
 * Edits a price in cents through a text field with two step buttons. The parent holds the cents,
 * and the field holds just the text being typed. That text is shown while it still reads as the
 * parent's price; otherwise the price is written out with two decimals.
 */
import { TextInput } from '@mantine/core';
import { useState } from 'react';
import { formatCents } from '../../shell/format.ts';
import { readTypedCents } from '../../shell/typed-amount.ts';
import { useTexts } from '../../shell/texts/texts.tsx';
import styles from './price-field.module.css';
import { formatPriceInput, stepPrice } from './price.ts';

interface ScriptPriceFieldProps {
  /** Null while what is typed can't be read. Nothing may be sent or saved then. */
  cents: number | null;
  onChangeCents: (cents: number | null) => void;
  label?: string;
}

export function ScriptPriceField({ cents, onChangeCents, label }: ScriptPriceFieldProps) {
  const { t, say } = useTexts();
  // While it means the price, what was typed stays as it was typed.
  const [typed, setTyped] = useState<string | null>(null);
  // With 1500 cents, a typed "15" isn't turned into "15.00" under the user's hands. If the parent
  // changes the price to 2000, "20.00" takes its place. Unreadable text gives null on both sides,
  // so it stays visible beside the error.
  const shown = typed !== null && readTypedCents(typed) === cents ? typed : formatPriceInput(cents ?? 0);
  const step = (direction: 1 | -1, symbol: string, name: string) => {
    // Steps by a whole dollar within 0 and 100,000 cents: 1550 goes up to 1650, and 50 goes down
    // to 0. An unreadable price counts as 0.
    const next = stepPrice(cents ?? 0, direction);
    return (
      <button
        type="button"
        aria-label={`${name}: ${formatCents(next)}`}
        onClick={() => {
          // Drops the typed text, so the new price shows in its full form even when a limit left
          // the cents as they were.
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
        // Passes null on at once when the text can't be read, so the parent doesn't go on with the
        // price from before.
        onChangeCents(readTypedCents(currentTarget.value));
      }}
      onBlur={() => cents !== null && setTyped(null)}
      error={
        cents === null &&
        say(
          'This is no price. Write it like 15 or 15.50.',
          'Det är inget pris. Skriv det som 15 eller 15,50.',
        )
      }
    />
  );
}

/** Leads back to the price that keeps a form from being sent. */
export const focusPriceField = (form: HTMLFormElement) =>
  form.querySelector<HTMLElement>('[inputmode="decimal"]')?.focus();
