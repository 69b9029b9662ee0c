/*
 * Checks form values before they are sent and decides which shown errors survive an edit. validate
 * returns the faults of one mode, with registrationErrors doing the work for register, and
 * remainingFaults runs it on the values before and after a change. passwordScore stands apart and
 * only rates a password. Nothing here keeps state.
 */
import { passwordLimits } from '../../../shared/accounts.ts';
import type { Texts } from '../texts/texts.tsx';
import type { AuthFormState, AuthMode, AuthValues } from './auth-form.ts';

export type FieldErrors = Partial<Record<keyof AuthValues, string>>;

const fits = ({ length }: string) => length >= passwordLimits.minLength && length <= passwordLimits.maxLength;

/** What the window itself refuses to send; null when the service may judge. */
export function validate(
  mode: AuthMode,
  values: AuthValues,
  { t, say }: Texts,
): { error: string; errors: FieldErrors } | null {
  // The numbers are written out here while fits reads passwordLimits, so a change of the limits
  // has to reach both texts.
  const lengthRule = say('Use 12–128 characters', 'Använd 12–128 tecken');
  if (mode === 'register') {
    const errors = registrationErrors(values, lengthRule, { t, say });
    if (!Object.keys(errors).length) return null;
    return { errors, error: say('Check the highlighted fields.', 'Kontrollera de markerade fälten.') };
  }
  // The mismatch belongs to no field, so errors is empty and remainingFaults has to recognise it
  // by its error text.
  if (mode === 'invite' && values.password !== values.confirmPassword) {
    return { errors: {}, error: t('passwordsMismatch') };
  }
  if (mode === 'reset') {
    if (values.resetPassword !== values.resetConfirmPassword) {
      const error = t('passwordsMismatch');
      return { errors: { resetConfirmPassword: error }, error };
    }
    if (!fits(values.resetPassword)) {
      const error = say('Check the new password.', 'Kontrollera det nya lösenordet.');
      return { errors: { resetPassword: lengthRule }, error };
    }
  }
  return null;
}

/** What is still wrong after a change. The service's word on a field holds until that field changes. */
export function remainingFaults(
  { mode, values: before, errors, error }: AuthFormState,
  values: AuthValues,
  changed: keyof AuthValues,
  texts: Texts,
): { errors: FieldErrors; error: string } {
  const [then, now] = [validate(mode, before, texts), validate(mode, values, texts)];
  const names = Object.keys(errors) as (keyof AuthValues)[];
  // A field stays marked if it is still at fault, or if it wasn't edited and validate had no
  // objection to it before, which means that the error came from the service.
  const left = names.filter((name) => now?.errors[name] || (name !== changed && !then?.errors[name]));
  // Without marked fields, the general error goes only if it was validate's own and is now
  // resolved. A service error differs from then?.error and stays.
  const isSettled = names.length ? left.length === 0 : !now && error === then?.error;
  return {
    errors: Object.fromEntries(left.map((name) => [name, now?.errors[name] ?? errors[name]])),
    error: isSettled ? '' : error,
  };
}

function registrationErrors(values: AuthValues, lengthRule: string, { t, say }: Pick<Texts, 't' | 'say'>) {
  const errors: FieldErrors = {};
  if (!values.displayName.trim()) errors.displayName = say('Enter your name', 'Ange ditt namn');
  if (!values.agencyName.trim()) errors.agencyName = say('Enter your agency name', 'Ange byråns namn');
  if (!/^\S+@\S+\.\S+$/.test(values.email.trim())) {
    errors.email = say('Enter a valid email address', 'Ange en giltig e-postadress');
  }
  if (!fits(values.password)) errors.password = lengthRule;
  if (values.confirmPassword !== values.password) errors.confirmPassword = t('passwordsMismatch');
  if (!values.termsAccepted) {
    errors.termsAccepted = say(
      'Accept the Terms and Privacy Policy',
      'Godkänn villkoren och integritetspolicyn',
    );
  }
  return errors;
}

/** How strong a new password looks: 0 too short, 1 enough, 2 good, 3 strong. */
export function passwordScore(value: string): 0 | 1 | 2 | 3 {
  if (value.length < passwordLimits.minLength) return 0;
  // A capital matches the first two patterns, so "Ab1" already has a variety of 3. A space matches
  // none.
  const classes = [/[a-zåäö]/i, /[A-ZÅÄÖ]/, /\d/, /[^\p{L}\p{N}\s]/u];
  const variety = classes.filter((pattern) => pattern.test(value)).length;
  // Above the minimum length, 16 lowercase letters score 2 and 20 score 3; a shorter password with
  // three classes scores 2.
  const extra = Number(value.length >= 16) + Number(value.length >= 20 || variety >= 3);
  return (1 + extra) as 1 | 2 | 3;
}
