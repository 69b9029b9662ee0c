/*
 * Exercises the sign-in form without a page: openForm joins createAuthForm to a fake environment
 * whose routes give the answers, and the tests drive it through change, submit, switchMode and
 * retell and then read its state. The routes are a mutable record, so a test can replace an answer
 * between two submits. What was sent is found in world.requests, and what a completed sign-in
 * handed over in arrived. The last tests check parseAuthResponse and passwordScore on their own.
 */
import { describe, expect, test } from 'vitest';
import { fakeEnvironment, type Route } from '../../testing/fake-environment.ts';
import { createService } from '../data/service.ts';
import { type Language, textsFor } from '../texts/texts.tsx';
import { parseAuthResponse } from './auth-answer.ts';
import { createAuthForm } from './auth-form.ts';
import { passwordScore } from './auth-rules.ts';

function openForm(query = '', routes: Record<string, Route> = {}) {
  const world = fakeEnvironment({ routes });
  const arrived: unknown[] = [];
  const spoken: { language: Language } = { language: 'en' };
  const form = createAuthForm({
    service: createService(world, () => 'Dovra did not answer'),
    // Looked up at each call, so a new spoken.language affects the next text the form asks for.
    // What it has already said stays until retell.
    texts: () => textsFor(spoken.language),
    query: new URLSearchParams(query),
    onAuthenticated: (payload) => arrived.push(payload),
  });
  // state is a function so that each expectation sees the present state, not the one at the start.
  return { world, arrived, spoken, form, state: () => form.state.getState() };
}

/**
 * 24 characters, well inside the 12 to 128 that the form asks for.
 */
const long = 'a long enough passphrase';

// An invitation goes before a reset code when the query has both, and an empty invite counts as
// none. With nothing to go by, registration opens.
test.each([
  ['invite=a&resetToken=b', 'invite'],
  ['invite=&resetToken=b', 'reset'],
  ['auth=login', 'login'],
  ['', 'register'],
])('the query "%s" opens %s', (query, mode) => {
  expect(openForm(query).state().mode).toBe(mode);
});

test('changing the form keeps who one is and drops passwords and codes', () => {
  const { form, state } = openForm('invite=abc');
  form.change('email', 'a@example.com');
  form.change('password', long);
  form.switchMode('login');
  // The token leaves the visible values only. An invitation refused for want of a sign-in is still
  // sent on later, as a test below shows.
  expect(state().values).toMatchObject({ email: 'a@example.com', password: '', inviteToken: '' });
});

test('an empty registration with a short password marks all six fields and sends nothing', async () => {
  const { form, state, world } = openForm();
  // Eleven characters, one short of the minimum. The empty repetition differs from it and is
  // marked too.
  form.change('password', 'elevenchars');
  await form.submit();
  // Comparing the keys as a list checks their order as well.
  expect(Object.keys(state().errors)).toEqual([
    'displayName',
    'agencyName',
    'email',
    'password',
    'confirmPassword',
    'termsAccepted',
  ]);
  expect(world.requests).toEqual([]);
});

test('a fault goes when its field is right, and the service’s when its field changes', async () => {
  const { form, state } = openForm('', {
    'POST /api/auth/register': { status: 422, body: { error: 'Taken', fields: { email: 'Taken' } } },
  });
  await form.submit();
  form.change('displayName', ' ');
  form.change('displayName', 'Siv');
  form.change('agencyName', 'North');
  form.change('email', 'siv@example.com');
  // The repetition is missing from the list because it and the password are both still empty and
  // so agree.
  expect(Object.keys(state().errors)).toEqual(['password', 'termsAccepted']);
  // The repetition comes first and differs from the empty password for a moment. Once the password
  // matches, both are right and only the terms remain, which is enough to keep the general
  // message.
  form.change('confirmPassword', long);
  form.change('password', long);
  expect(state()).toMatchObject({ errors: { termsAccepted: expect.any(String) }, error: expect.any(String) });
  form.change('termsAccepted', true);
  expect(state()).toMatchObject({ errors: {}, error: '' });

  await form.submit();
  // Only the service can judge whether an email is taken, so its fault outlasts edits to other
  // fields and goes when the email itself changes.
  form.change('displayName', 'Siv N');
  expect(state()).toMatchObject({ errors: { email: 'Taken' }, error: 'Taken' });
  form.change('email', 'siv@north.example.com');
  expect(state()).toMatchObject({ errors: {}, error: '' });
});

test('what the form has said follows the language; the service’s own words stay', async () => {
  const { form, state, spoken, world } = openForm();
  await form.submit();
  // Mended before the language changes: retell has to translate the four faults that are left
  // without bringing this one back.
  form.change('displayName', 'Siv');
  spoken.language = 'sv';
  form.retell();
  expect(state()).toMatchObject({ error: 'Kontrollera de markerade fälten.' });
  expect(state().errors).toEqual({
    agencyName: 'Ange byråns namn',
    email: 'Ange en giltig e-postadress',
    password: 'Använd 12–128 tecken',
    termsAccepted: 'Godkänn villkoren och integritetspolicyn',
  });
  // The change of form has dropped the messages, so there is nothing left to tell again.
  form.switchMode('login');
  form.retell();
  expect(state()).toMatchObject({ error: '', errors: {} });

  const body = { error: 'Too many attempts.', retryAfter: 60 };
  world.routes['POST /api/auth/login'] = { status: 429, body };
  await form.submit();
  spoken.language = 'en';
  form.retell();
  // The first sentence is the service's and stays as it was sent. The second is the form's own: 60
  // seconds become "a minute", now in English although the answer came while Swedish was chosen.
  expect(state().error).toBe('Too many attempts. The next attempt is possible in a minute.');
});

test('a reset reports only the mismatch while both are wrong', async () => {
  const { form, state } = openForm('resetToken=abc');
  form.change('resetPassword', 'short');
  await form.submit();
  // "short" would fail the length rule too, but the exact comparison allows no second fault.
  expect(state().errors).toEqual({ resetConfirmPassword: 'Passwords do not match' });
});

test('a sign-in asks for the code first and complains only about a wrong one', async () => {
  const login = 'POST /api/auth/login';
  const { form, state, world, arrived } = openForm('auth=login', {
    [login]: { status: 401, body: { code: 'mfa_required', error: 'Needed' } },
  });
  // Email and password are empty, yet the request goes out: a login leaves the judgement to the
  // service. The demand for a code then counts as a next step, not as a fault.
  await form.submit();
  expect(state()).toMatchObject({ codeNeeded: true, error: '', errors: {} });
  // Only digits are kept, and of 12345678 only the first six, so 123456 is sent.
  form.change('mfaCode', '12-34 5x678');
  world.routes[login] = { status: 401, body: { code: 'mfa_invalid', error: 'Wrong code' } };
  await form.submit();
  expect(world.requests.at(-1)?.body.mfaCode).toBe('123456');
  // The answer names no field; its code alone puts the fault on mfaCode.
  expect(state()).toMatchObject({ error: 'Wrong code', errors: { mfaCode: 'Wrong code' }, busy: false });
  world.routes[login] = { body: { authenticated: true } };
  await form.submit();
  expect(arrived).toEqual([{ authenticated: true }]);
});

test('an invitation that had to wait for the sign-in is taken up after it', async () => {
  const accept = 'POST /api/invitations/accept';
  const { form, state, world, arrived } = openForm('invite=abc', {
    [accept]: { status: 409, body: { code: 'existing_account_login_required', error: 'Sign in first' } },
    'POST /api/auth/login': { body: { agency: 'own' } },
  });
  // The form still has the invitation's token at this point. The refusal that follows makes it
  // wait for the login.
  form.change('email', 'Eve@example.com');
  form.change('password', long);
  form.change('confirmPassword', long);
  await form.submit();
  expect(state().error).toBe('Sign in first');
  form.switchMode('login');
  // One submit makes two requests: the login, then the acceptance with the token that was kept.
  // The acceptance is refused again, and the login's own payload arrives.
  await form.submit();
  expect(world.requests.at(-1)?.body).toMatchObject({ token: 'abc', email: 'Eve@example.com' });
  // What became of it in the meantime keeps nobody out.
  expect(arrived).toEqual([{ agency: 'own' }]);
  // Once the acceptance succeeds, its payload arrives in place of the login's.
  world.routes[accept] = { body: { agency: 'inviting' } };
  await form.submit();
  expect(arrived.at(-1)).toEqual({ agency: 'inviting' });
  // The route would still accept, so the arrival of "own" shows that the invitation is not taken
  // up for a different address.
  form.change('email', 'somebody.else@example.com');
  await form.submit();
  expect(arrived.at(-1)).toEqual({ agency: 'own' });
});

test('the service’s faults reach their fields', async () => {
  // The service calls the field "password", and the form has to translate that to resetPassword in
  // this mode.
  const { form, state, world } = openForm('resetToken=abc', {
    'POST /api/auth/password-reset/confirm': { status: 422, body: { error: 'Leaked', field: 'password' } },
  });
  form.change('resetPassword', long);
  form.change('resetConfirmPassword', long);
  await form.submit();
  expect(state()).toMatchObject({ error: 'Leaked', errors: { resetPassword: 'Leaked' } });
  // Without an answer the sentence is the one given to createService, and the mark from the
  // earlier refusal is gone.
  world.routes['POST /api/auth/password-reset/confirm'] = 'no network';
  await form.submit();
  expect(state()).toMatchObject({ error: 'Dovra did not answer', errors: {} });
});

test('someone who has gone on to another form is not called back by an old answer', async () => {
  // A stand-by until the route is asked. The route then puts its promise's resolve here, so the
  // test decides when the answer comes.
  let answer = (_answer: object) => {};
  const { form, state } = openForm('', {
    'POST /api/auth/password-reset/request': () => new Promise((resolve) => (answer = resolve)),
  });
  form.switchMode('forgot');
  // Not awaited yet, because the request hangs until answer is called below.
  const sent = form.submit();
  form.switchMode('login');
  form.change('password', long);
  answer({ body: { ok: true, devResetToken: 'xyz' } });
  await sent;
  // Heeded, the late answer would have opened the reset with its code. Instead the mode and the
  // password typed since then are untouched.
  expect(state()).toMatchObject({ mode: 'login', notice: '', busy: false, values: { password: long } });
});

test('too many attempts say how long to wait', async () => {
  const body = { error: 'Too many attempts.', retryAfter: 840 };
  const { form, state } = openForm('auth=login', { 'POST /api/auth/login': { status: 429, body } });
  await form.submit();
  // 840 seconds divided by 60 give the 14 minutes.
  expect(state().error).toBe('Too many attempts. The next attempt is possible in 14 minutes.');
});

test('a reset code made for development moves on with its code filled in', async () => {
  const { form, state } = openForm('', {
    'POST /api/auth/password-reset/request': { body: { ok: true, devResetToken: 'xyz' } },
  });
  form.switchMode('forgot');
  await form.submit();
  expect(state()).toMatchObject({ mode: 'reset', values: { resetToken: 'xyz' } });
  // The notice belongs to the reset form, so it has to be there after the change of mode.
  expect(state().notice).toMatch(/pasted below/);
});

describe('answers of any form', () => {
  // A Response made from a string is typed as plain text, so here JSON is recognised by its first
  // brace, even after a space. "{broken" passes that test, fails to parse and is then reported as
  // text. An empty body leaves just the status, and runs of spaces in the preview shrink to one.
  test.each([
    ['', 502, { status: 502 }],
    [' {"a":1}', 200, { a: 1 }],
    [
      '<h1>Bad   gateway</h1>',
      502,
      {
        nonJson: true,
        preview: '<h1>Bad gateway</h1>',
        error: 'Server returned a non-JSON error (502). Restart the Dovra server and try again.',
      },
    ],
    ['{broken', 200, { nonJson: true, error: 'Server returned an unexpected response: {broken' }],
  ])('%j with status %i', async (body, status, expected) => {
    expect(await parseAuthResponse(new Response(body, { status }))).toMatchObject(expected);
  });
});

// Length counts for more than variety: four characters of four kinds score 0, twelve small letters
// 1 and sixteen 2. Thirteen mixed characters also reach 2, and a long run of a single letter gets
// 3.
test.each([
  ['aB1!', 0],
  ['abcdefghijkl', 1],
  ['abcdefghijklmnop', 2],
  ['Abcdefghij1!x', 2],
  ['aaaaaaaaaaaaaaaaaaaa', 3],
])('the password %s scores %i', (value, score) => {
  expect(passwordScore(value)).toBe(score);
});
