import type { ComponentProps, ReactNode } from 'react';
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

/** A day (`YYYY-MM-DD`) or a month (`YYYY-MM`), chosen with the platform's own picker. */
export const DateField = ({ label, hideLabel, onChange, type = 'date', ...input }: DateFieldProps) => (
  <Field label={label} hideLabel={hideLabel}>
    <input
      {...input}
      type={type}
      aria-label={hideLabel ? label : undefined}
      onChange={(event) => onChange(event.target.value)}
    />
  </Field>
);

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
