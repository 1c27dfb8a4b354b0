// The screens that stand between a new computer and its library.

import type { Credentials } from '../../src/shared/requests/accounts.ts';
import { ADA, type TestService } from '../support/test-service.ts';
import { registerLibrary } from '../support/test-team.ts';
import type { Computer, Program, StartOptions } from './program.ts';

type Shown = Pick<Program, 'page'>;

export async function acceptAgreement({ page }: Shown): Promise<void> {
  await page.getByLabel('I have read and agree').check();
  await page.getByRole('button', { name: 'Continue' }).click();
}

export const libraryIsShown = ({ page }: Shown): Promise<void> =>
  page.getByRole('button', { name: 'New SOP' }).first().click({ trial: true });

export async function typeCredentials({ page }: Shown, { email, password }: Credentials): Promise<void> {
  await page.getByLabel('Email').fill(email);
  await page.getByLabel('Password', { exact: true }).fill(password);
}

/** From the sign-in screen to the library. */
export async function signIn(program: Shown, credentials = ADA, { mayWrite = true } = {}): Promise<void> {
  await typeCredentials(program, credentials);
  await program.page.keyboard.press('Enter');
  await (mayWrite ? libraryIsShown(program) : program.page.getByRole('region', { name: 'read-only' }).waitFor());
}

/** From the first screen of a new computer to the library: agreement, a new account, and the code from its letter. */
export async function signUp(program: Program, service: TestService, credentials = ADA): Promise<void> {
  const { page } = program;
  await acceptAgreement(program);
  await page.getByRole('tab', { name: 'Create account' }).click();
  await typeCredentials(program, credentials);
  await page.getByLabel('Confirm password').fill(credentials.password);
  await page.keyboard.press('Enter');

  const code = page.getByLabel('Verification code');
  await code.waitFor();
  await code.fill(service.secretFor(credentials.email, 'verify'));
  await libraryIsShown(program);
}

/**
 * The first start of a computer, up to its library. The account is made at the service unless it has it already.
 * A folder that is no team's becomes the account's own, or is linked to it; use `registerLibrary` first for a team.
 */
export async function startSignedIn(computer: Computer, credentials = ADA, options?: StartOptions): Promise<Program> {
  await registerLibrary(computer, credentials);
  const program = await computer.start(options);
  await acceptAgreement(program);
  await signIn(program, credentials);
  return program;
}
