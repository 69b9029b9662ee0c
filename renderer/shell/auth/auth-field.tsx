/*
 * Binds text inputs to the form's store: useField picks one field's value and fault by name and
 * sends each edit back through form.change, and Field and PasswordField spread the result into
 * Mantine inputs. The inputs are controlled, so whatever the form does to a value shows in them.
 */
import { PasswordInput, TextInput, type TextInputProps } from '@mantine/core';
import '@mantine/core/styles/ActionIcon.layer.css';
import '@mantine/core/styles/PasswordInput.layer.css';
import type { ReactNode } from 'react';
import { useStore } from 'zustand';
import { passwordLimits } from '../../../shared/accounts.ts';
import { useTexts } from '../texts/texts.tsx';
import type { AuthForm, AuthValues } from './auth-form.ts';

/**
 * The acceptance of the terms is a tick, not text, and has its own checkbox.
 */
type TextName = Exclude<keyof AuthValues, 'termsAccepted'>;

/**
 * The native form attribute is a string, so it makes way for the AuthForm.
 */
interface FieldProps extends Omit<TextInputProps, 'form'> {
  form: AuthForm;
  name: TextName;
  label: string;
  hint?: ReactNode;
  /** Some fields leave their fault to the line above the button. */
  silent?: boolean;
}

/**
 * A silent field's fault stays in the store; it is only withheld from the input.
 */
function useField({ form, name, hint, silent }: Pick<FieldProps, 'form' | 'name' | 'hint' | 'silent'>) {
  const value = useStore(form.state, ({ values }) => values[name]);
  const error = useStore(form.state, ({ errors }) => errors[name]);
  return {
    name,
    value,
    error: silent ? undefined : error,
    description: hint,
    inputWrapperOrder: ['label', 'input', 'error', 'description'] as (
      'label' | 'input' | 'error' | 'description'
    )[],
    onChange: (event: { currentTarget: { value: string } }) => form.change(name, event.currentTarget.value),
  };
}

/**
 * The caller's props come last and win over those of useField.
 */
export function Field({ form, name, hint, silent, ...input }: FieldProps) {
  return <TextInput {...useField({ form, name, hint, silent })} {...input} />;
}

/** A password can only be shown in clear where the form says so; its repetition never is. */
export function PasswordField(
  props: Pick<FieldProps, 'form' | 'name' | 'label' | 'placeholder' | 'hint'> & {
    current?: boolean;
    canShow?: boolean;
  },
) {
  const { form, name, label, placeholder, hint, current = false, canShow = false } = props;
  const { say } = useTexts();
  const shown = useStore(form.state, ({ passwordShown }) => passwordShown);
  // A new password gets no maxLength, because the browser would cut a pasted one without a word.
  const input = {
    ...useField({ form, name, hint }),
    label,
    placeholder,
    autoComplete: current ? 'current-password' : 'new-password',
    maxLength: current ? passwordLimits.maxLength : undefined,
  };
  // Returns before the shared passwordShown flag is used, so showing one password leaves this one
  // masked.
  if (!canShow) return <TextInput type="password" {...input} />;
  return (
    <PasswordInput
      {...input}
      visible={shown}
      onVisibilityChange={() => form.togglePassword()}
      visibilityToggleButtonProps={{
        'aria-label': shown ? say('Hide password', 'Dölj lösenord') : say('Show password', 'Visa lösenord'),
        'aria-hidden': false,
        tabIndex: 0,
      }}
    />
  );
}
