import { useState, type ComponentProps, type ReactNode } from 'react';
import styles from './fields.module.css';

interface FieldProps {
  label: string;
  /** For fields whose meaning their place makes clear; it is still read aloud. */
  hideLabel?: boolean;
}

const Field = ({ label, hideLabel, children }: FieldProps & { children: ReactNode }) => (
  <label className={styles.field}>
    {!hideLabel && <span>{label}</span>}
    {children}
  </label>
);

interface DateFieldProps extends FieldProps, Omit<ComponentProps<'input'>, 'value' | 'onChange' | 'type'> {
  value: string;
  /** Gets an empty text when the field is emptied. */
  onChange: (value: string) => void;
  type?: 'date' | 'month';
}

const isOfThisCentury = (date: string) => /^20\d\d-/.test(date);

/**
 * A day (`YYYY-MM-DD`) or a month (`YYYY-MM`), chosen with the platform's own picker. Whoever types 2026 goes through
 * the years 2, 20 and 202: those stay in the field and are told to nobody.
 */
export function DateField({ label, hideLabel, value, onChange, type = 'date', ...input }: DateFieldProps) {
  const [typed, setTyped] = useState<string | null>(null);
  const day = type === 'date' ? '-01' : '';
  return (
    <Field label={label} hideLabel={hideLabel}>
      <input
        min={`2000-01${day}`}
        max={`2099-12${day && '-31'}`}
        {...input}
        type={type}
        value={typed ?? value}
        aria-label={hideLabel ? label : undefined}
        onChange={({ target }) => {
          const isDate = isOfThisCentury(target.value);
          setTyped(isDate ? null : target.value);
          if (isDate || target.value === '') onChange(target.value);
        }}
        onBlur={() => setTyped(null)}
      />
    </Field>
  );
}

interface SelectProps<Value extends string> extends FieldProps {
  value: Value;
  options: readonly (readonly [value: Value, label: string])[];
  onChange: (value: Value) => void;
}

export const Select = <Value extends string>(props: SelectProps<Value>) => {
  const { label, hideLabel, value, options, onChange } = props;
  return (
    <Field label={label} hideLabel={hideLabel}>
      <select
        value={value}
        aria-label={hideLabel ? label : undefined}
        onChange={(event) => onChange(event.target.value as Value)}
      >
        {options.map(([value, label]) => (
          <option key={value} value={value}>
            {label}
          </option>
        ))}
      </select>
    </Field>
  );
};
