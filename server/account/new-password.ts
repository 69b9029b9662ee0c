import { type CompromisedPassword, passwordPolicyError } from '../auth/passwords.ts';
import { refuse } from '../base/errors.ts';

export type NewPasswordCheck = (password: string) => Promise<void>;

/** Refuses a new password that is too short, too long or known from a data breach. */
export const createNewPasswordCheck =
  (compromisedPassword: CompromisedPassword): NewPasswordCheck =>
  async (password) => {
    const complaint = passwordPolicyError(password);
    if (complaint) refuse(422, complaint, { field: 'password' });
    if (await compromisedPassword(password)) {
      refuse(422, breachedPasswordSentence, { field: 'password' });
    }
  };

export const breachedPasswordSentence =
  'This password appears in known data breaches. Choose a different password.';
