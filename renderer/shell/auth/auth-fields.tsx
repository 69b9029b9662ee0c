/*
 * Lays out the inputs for each of the five modes of the sign-in form. AuthFields picks a set by
 * the mode, and the sets share smaller pieces such as the email and the new-password pair. All of
 * them read and write one form store under fixed names, so a value that the form keeps when the
 * mode changes turns up again in the next set. The order on the page matters as well: AuthCard
 * focuses the first empty or faulty input it meets there.
 */
import { Checkbox } from '@mantine/core';
import { useStore } from 'zustand';
import { useTexts } from '../texts/texts.tsx';
import { Field, PasswordField } from './auth-field.tsx';
import type { AuthForm } from './auth-form.ts';
import { LegalLink } from './legal-links.tsx';
import { PasswordStrengthMeter } from './password-strength.tsx';

/**
 * Only a placeholder: it never enters the form's values, so an untouched field still counts as
 * empty.
 */
const exampleEmail = 'name@youragency.com';

/** The fields of the current mode. */
export function AuthFields({ form }: { form: AuthForm }) {
  const { mode } = useStore(form.state);
  switch (mode) {
    case 'register':
      // The terms stand second here although the form lists their fault last. With both the terms
      // and the agency at fault, the focus goes to the terms, because the page's order decides.
      return (
        <>
          <NameField form={form} />
          <TermsField form={form} />
          <AgencyField form={form} />
          <EmailField form={form} />
          <NewPasswordFields form={form} />
        </>
      );
    case 'login':
      return <LoginFields form={form} />;
    case 'invite':
      return <InviteFields form={form} />;
    case 'forgot':
      return <ForgotFields form={form} />;
    case 'reset':
      return <ResetFields form={form} />;
  }
}

/**
 * Registration and invitation both write displayName, so a name typed in one can serve the other.
 */
function NameField({ form }: { form: AuthForm }) {
  const { t } = useTexts();
  return (
    <Field
      form={form}
      name="displayName"
      label={t('yourName')}
      placeholder={t('fullName')}
      autoComplete="name"
    />
  );
}

/**
 * Registration alone asks for this; the set for invitations leaves it out.
 */
function AgencyField({ form }: { form: AuthForm }) {
  const { t } = useTexts();
  return (
    <Field
      form={form}
      name="agencyName"
      label={t('agencyName')}
      placeholder={t('agencyPlaceholder')}
      autoComplete="organization"
    />
  );
}

/**
 * The invitation alone passes silent. In the other modes the fault appears at the input.
 */
function EmailField({ form, silent }: { form: AuthForm; silent?: boolean }) {
  const { t } = useTexts();
  return (
    <Field
      form={form}
      name="email"
      type="email"
      label={t('email')}
      placeholder={exampleEmail}
      autoComplete="email"
      silent={silent}
    />
  );
}

/**
 * Tied to the names password and confirmPassword, which is why the reset, with names of its own,
 * repeats the layout. Only the first field can be shown in clear, and the meter follows it on each
 * keystroke.
 */
function NewPasswordFields({ form }: { form: AuthForm }) {
  const { t } = useTexts();
  const password = useStore(form.state, ({ values }) => values.password);
  return (
    <>
      <PasswordField
        form={form}
        name="password"
        label={t('password')}
        placeholder={t('securePassword')}
        canShow
      />
      <PasswordStrengthMeter value={password} />
      <PasswordField
        form={form}
        name="confirmPassword"
        label={t('confirmPassword')}
        placeholder={t('repeatPassword')}
        hint={t('passwordRuleHint')}
      />
    </>
  );
}

/**
 * The value is a boolean read from checked, not from value, so this cannot go through Field.
 */
function TermsField({ form }: { form: AuthForm }) {
  const { say } = useTexts();
  const checked = useStore(form.state, ({ values }) => values.termsAccepted);
  // The fault also sets aria-invalid below, the mark by which AuthCard finds the field to focus
  // after a failed submit.
  const error = useStore(form.state, ({ errors }) => errors.termsAccepted);
  return (
    <Checkbox
      checked={checked}
      error={error}
      aria-invalid={Boolean(error)}
      onChange={(event) => form.change('termsAccepted', event.currentTarget.checked)}
      label={
        <>
          {say('I accept the ', 'Jag godkänner ')}
          <LegalLink to="terms">{say('Terms', 'villkoren')}</LegalLink>
          {say(' and ', ' och ')}
          <LegalLink to="privacy">{say('Privacy Policy', 'integritetspolicyn')}</LegalLink>.
        </>
      }
    />
  );
}

function LoginFields({ form }: { form: AuthForm }) {
  const { t, say } = useTexts();
  // Becomes true once the service has asked for a code, so the first attempt goes out without one.
  // The mode stays "login" then and the card's own focus effect does not run again, hence the
  // autoFocus on the code field.
  const codeNeeded = useStore(form.state, (state) => state.codeNeeded);
  return (
    <>
      <EmailField form={form} />
      <PasswordField
        form={form}
        name="password"
        label={t('password')}
        placeholder={t('yourPassword')}
        current
        canShow
      />
      {codeNeeded && (
        <Field
          form={form}
          name="mfaCode"
          label={say('Authenticator code', 'Autentiseringskod')}
          placeholder="000000"
          inputMode="numeric"
          autoComplete="one-time-code"
          autoFocus
          hint={say(
            'Open your authenticator app and enter the current six-digit code.',
            'Öppna din authenticator-app och ange den aktuella sexsiffriga koden.',
          )}
        />
      )}
    </>
  );
}

/**
 * Email and token are silent here, so their faults are told only in the line above the button. The
 * token may already be filled in from the invite parameter of the query.
 */
function InviteFields({ form }: { form: AuthForm }) {
  const { t } = useTexts();
  return (
    <>
      <NameField form={form} />
      <EmailField form={form} silent />
      <Field
        form={form}
        name="inviteToken"
        label={t('inviteToken')}
        placeholder={t('inviteToken')}
        autoComplete="one-time-code"
        hint={t('inviteAcceptHint')}
        silent
      />
      <NewPasswordFields form={form} />
    </>
  );
}

/**
 * The email is all that is sent for. If the answer carries a development code, the form moves on
 * to the reset by itself.
 */
function ForgotFields({ form }: { form: AuthForm }) {
  const { t } = useTexts();
  return (
    <>
      <EmailField form={form} />
      <p>{t('forgotPasswordHint')}</p>
    </>
  );
}

function ResetFields({ form }: { form: AuthForm }) {
  const { t } = useTexts();
  // The reset keeps its password under a separate name, so the meter has to read that one. Neither
  // password field here passes canShow, and both stay masked whatever passwordShown says.
  const password = useStore(form.state, ({ values }) => values.resetPassword);
  return (
    <>
      <Field
        form={form}
        name="resetToken"
        label={t('resetToken')}
        placeholder={t('pasteResetToken')}
        autoComplete="one-time-code"
        silent
      />
      <PasswordField
        form={form}
        name="resetPassword"
        label={t('newPassword')}
        placeholder={t('newSecurePassword')}
      />
      <PasswordStrengthMeter value={password} />
      <PasswordField
        form={form}
        name="resetConfirmPassword"
        label={t('confirmNewPassword')}
        placeholder={t('repeatNewPassword')}
        hint={t('passwordRuleHint')}
      />
    </>
  );
}
