/*
 * Takes a page through the license, sign-in, account, verification and password reset dialogs,
 * with a fake main process behind it. A test first shapes the fake device, then opens the window
 * and types or clicks, and finally compares the visible text with the requests the fake recorded.
 * Answers can be replaced, held back or mended halfway through, so the order of those calls
 * decides which state the page meets. Most of the flows end in the library with no dialog left.
 */
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { failure } from '../../src/shared/reply.ts';
import { button, press } from '../support/locators.ts';
import { CODE, EMAIL, PASSWORD, RESET_TOKEN } from '../support/pages/fake-device.ts';
import type { FakeMain } from '../support/pages/fake-main.ts';
import { openWindow } from './window.ts';

const signedOut = ({ device }: FakeMain) => Object.assign(device, { signedIn: false });
const gate = (page: Page, name: string) => page.getByRole('dialog', { name, exact: true });
const field = (page: Page, name: string) => page.getByLabel(name, { exact: true });
/**
 * This returns a polling assertion and not the texts, so callers must await the matcher. An empty
 * list means that no alert is on the page.
 */
const errorLine = (page: Page) => expect.poll(() => page.getByRole('alert').allTextContents());

/** Types each text into the focused field and goes on with Tab; Enter after the last. */
async function typeThrough(page: Page, ...texts: string[]) {
  for (const [index, text] of texts.entries()) {
    // insertText sends the whole text to whatever has the focus, without key presses, so the
    // caller must see to it that the right field is focused first.
    await page.keyboard.insertText(text);
    await page.keyboard.press(index < texts.length - 1 ? 'Tab' : 'Enter');
  }
}

/**
 * The library's text alone would not prove that the gate is gone, so the dialog must have left the
 * page as well.
 */
async function inTheLibrary(page: Page) {
  await page.getByText('Receive a short delivery').waitFor();
  await page.getByRole('dialog').waitFor({ state: 'detached' });
}

test('a new user gets from the first start into the library by keyboard, asked for nothing twice', async () => {
  const { page, main } = await openWindow({
    prepare: ({ device }) => Object.assign(device, { signedIn: false, acceptance: null }),
  });

  await gate(page, 'End User License Agreement').waitFor();
  // Escape must not get anyone past the license, and Continue stays disabled until the agreement
  // is ticked.
  await press(page, 'Escape', 'Escape', 'Escape');
  expect(await button(page, 'Continue').isDisabled()).toBe(true);
  // The first Enter opens the privacy page, which the recorded call below confirms. Space then
  // ticks the agreement, and the last Enter continues.
  await press(page, 'Tab', 'Tab', 'Enter', 'Tab', 'Space', 'Tab', 'Enter');
  await gate(page, 'Sign in').waitFor();
  expect(main.calls('open-external')).toEqual([['https://ostrel.example/privacy']]);

  // Shift+Tab steps back from the focused field to the tabs, Enter changes to the form for a new
  // account, and Tab returns to its first field.
  await press(page, 'Shift+Tab', 'Enter', 'Tab');
  // The address has outer spaces and capitals on purpose. The page must show and send it trimmed
  // and in lower case.
  await typeThrough(page, ' Noor@Tarnvalley.example ', PASSWORD, PASSWORD);
  await page.getByText('noor@tarnvalley.example').waitFor();
  // This imitates a pasted message: words before the code, a gap in its middle and extra digits
  // after it. The page must pick out the code alone, and it sends it without an Enter.
  await page.keyboard.insertText(`Code: ${CODE.slice(0, 3)} ${CODE.slice(3)} 99`);

  await inTheLibrary(page);
  expect(main.calls('auth-verify-email')).toEqual([[{ email: 'noor@tarnvalley.example', code: CODE }]]);
  await expect.poll(() => main.device.account.terms_accepted).toBe(true);
});

test('a refused form keeps what was typed, says why, and is sent once', async () => {
  const { page, main } = await openWindow({ prepare: signedOut });
  await page.getByRole('tab', { name: 'Create account' }).click();
  await field(page, 'Email').focus();
  // "eleven long" has 11 characters, one too few, and it also differs from the repeated password.
  // The length is reported first. "twelve chars" has exactly 12, so the next attempt gets as far
  // as the mismatch.
  await typeThrough(page, EMAIL, 'eleven long', 'other');
  await errorLine(page).toEqual(['Password must be at least 12 characters']);
  await field(page, 'Password').fill('twelve chars');
  await page.keyboard.press('Enter');
  await errorLine(page).toEqual(["Passwords don't match"]);
  expect(main.calls('auth-signup')).toEqual([]);

  await page.getByRole('tab', { name: 'Sign in' }).click();
  await errorLine(page).toEqual([]);
  // Changing tabs clears the error and the password. The email stays, because the request below
  // carries it without its being typed again.
  expect(await field(page, 'Password').inputValue()).toBe('');
  const logins = main.hold('auth-login');
  await field(page, 'Password').fill('abc');
  // The second Enter arrives while the held login is still unanswered, and must not send another
  // request. The password has three characters, so signing in does not apply the minimum of the
  // other form.
  await page.keyboard.press('Enter');
  await page.keyboard.press('Enter');
  await button(page, 'Please wait…').waitFor();
  (await logins.next()).fail();
  await errorLine(page).toEqual(['Network error — check your connection']);
  expect(main.calls('auth-login')).toEqual([[{ email: EMAIL, password: 'abc' }]]);

  // From here the fake gives its own answer again. Enter sends the password that the failed
  // attempt left in the field.
  logins.end();
  await page.keyboard.press('Enter');
  await errorLine(page).toEqual(['Wrong email or password']);
});

test('the password is gone when the form comes back, and a missing key ring is told', async () => {
  const { page, main } = await openWindow({ prepare: signedOut });
  main.answer('auth-login', () => {
    // The fake device must count as signed in too, since this answer replaces the one that
    // normally handles the login.
    main.device.signedIn = true;
    return { ok: true, expires_at: null, memoryOnly: true };
  });
  await gate(page, 'Sign in').waitFor();
  await typeThrough(page, EMAIL, PASSWORD);
  await page.getByText(/no key ring/).waitFor();
  await inTheLibrary(page);

  main.emit('auth-required', {});
  await page.getByText(/Your sign-in has ended/).waitFor();
  expect(await field(page, 'Password').inputValue()).toBe('');
});

test('an expired code can be replaced, once a minute', async () => {
  const { page, main } = await openWindow({
    prepare: ({ device }) => Object.assign(device.account, { email_verified: false }),
  });
  const mend = main.answer('auth-verify-email', () => ({ ...failure('Expired'), expired: true }));
  await field(page, 'Verification code').fill('111111');
  await errorLine(page).toEqual(['That code expired. Hit "Resend code" below to get a fresh one.']);

  await button(page, 'Resend code').click();
  // The pattern takes 50 to 59 seconds, so the countdown must be seen within its first ten
  // seconds. The Enter that follows tries to send again during the wait, and the count at the end
  // shows that it did not.
  await page.getByRole('button', { name: /Resend in 5\ds/ }).waitFor();
  await page.keyboard.press('Enter');
  // This puts the earlier answer back. Without it the code from the new letter would be refused as
  // expired as well.
  mend();
  await button(page, 'Show the letter').click();
  await page.getByText(new RegExp(`To: .*\\s+${CODE}`)).waitFor();
  await field(page, 'Verification code').fill(CODE);
  await inTheLibrary(page);
  expect(main.calls('auth-resend-verification')).toHaveLength(1);
});

test('a forgotten password is replaced through the link, and the new one signs in', async () => {
  const { page, main } = await openWindow({ prepare: signedOut });
  // The capitals must not reach the request, which is expected to carry the plain address. That
  // also shows that the reset form takes the email over from the sign-in form.
  await field(page, 'Email').fill(EMAIL.toUpperCase());
  await button(page, 'Forgot password?').click();
  await button(page, 'Send reset email').click();
  await button(page, 'I have my token').click();
  expect(main.calls('auth-request-password-reset')).toEqual([[{ email: EMAIL }]]);
  await typeThrough(page, 'a stale token', 'a new long password', 'a new long password');
  await errorLine(page).toEqual(['That reset link is invalid or has expired.']);

  // The link brings the token itself, so two texts are typed this time instead of three.
  main.emit('deep-link', { action: 'reset', params: { token: RESET_TOKEN } });
  await page.getByText(/Your reset link was recognized/).waitFor();
  await typeThrough(page, 'a new long password', 'a new long password');
  await gate(page, 'Sign in').waitFor();
  await field(page, 'Password').fill('a new long password');
  await page.keyboard.press('Enter');
  await inTheLibrary(page);
});

test('without an answer from the main process the window says so, and offers to try again', async () => {
  const { page, main } = await openWindow({
    prepare: (main) => main.answer('api-health', () => Promise.reject(new Error('No reply'))),
  });
  await gate(page, 'Unable to connect to Ostrel').waitFor();
  // The page also tries again by itself. With that attempt held, only the button can lift the gate.
  const attempts = main.hold('auth-check');
  await button(page, 'Retry Connection').click();
  await page.getByRole('dialog').waitFor({ state: 'detached' });
  // Health is mended before the held attempt is let go, so that whatever follows it finds a
  // service that answers.
  main.answer('api-health', () => ({ ok: true, service: 'fake', version: '0.1.0' }));
  attempts.end();
  await inTheLibrary(page);
});
