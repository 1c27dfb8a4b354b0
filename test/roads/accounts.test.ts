// An account through its life in the real program: made, kept without the service, ended; and kept from strangers.

import { readdirSync } from 'node:fs';
import path from 'node:path';
import { chromium } from 'playwright-core';
import { expect, onTestFinished, test } from 'vitest';
import { findBrowser } from '../../src/desktop/find-browser.ts';
import { readSop } from '../support/sop-package.ts';
import { ADA, startTestService } from '../support/test-service.ts';
import { acceptAgreement, libraryIsShown, signIn, signUp, startSignedIn } from './first-steps.ts';
import { newComputer, type Program } from './program.ts';
import { everyDraftIn, screenOf, sopNamesIn } from './screen.ts';

/**
 * The tab is on the sign-in screen, so awaiting this is itself the check: waitFor gives up and
 * fails the test when the tab does not appear in time.
 */
const signInIsAsked = ({ page }: Program) => page.getByRole('tab', { name: 'Create account' }).waitFor();

async function writeNewSop({ page }: Program, title: string): Promise<void> {
  const { startBlank, approve } = screenOf(page);
  await startBlank(title);
  await approve();
}

/**
 * Reads the manifest inside each SOP file, so a file that cannot be opened fails the test. Titles
 * keep the order of the file names, and an empty library gives an empty list.
 */
async function titlesIn(library: string) {
  const files = sopNamesIn(library);
  return Promise.all(files.map(async (name) => (await readSop(path.join(library, name))).manifest.title));
}

test('a new account lasts over restarts, works without the service, and is out after signing out', async () => {
  const computer = await newComputer();
  const { service } = computer;
  let program = await computer.start();
  // Reassigns the shared `program`, so the lines after a restart talk to the new run. Faults are
  // looked at before quitting, since the old run is out of reach afterwards. Only what the
  // computer has kept can carry the account over.
  async function restart() {
    expect(program.faults).toEqual([]);
    expect(await program.quit()).toBe(0);
    program = await computer.start();
  }

  await signUp(program, service);
  // No letter goes out on signing up, and yet the account counts as verified a few lines below.
  expect(service.letters()).toEqual([]);
  await restart();
  await libraryIsShown(program);
  await expect.poll(() => program.bridge('authCheck')).toMatchObject({ email_verified: true, terms_accepted: true });

  // The service stops before the restart, so the new run has to open the library and approve an
  // SOP from what it remembers of the account.
  await service.stop();
  await restart();
  await writeNewSop(program, 'Written offline');
  expect(await titlesIn(computer.library)).toEqual(['Written offline']);
  expect((await program.bridge('authCheck')).state).toBe('offline_cached');

  // The service must be back before signing out, because the log has to show that the request
  // arrived and was answered with 200. The restart after it shows that the sign-out lasts.
  await service.start();
  await program.bridge('authLogout');
  await expect.poll(() => service.logged.join()).toContain('POST /auth/logout 200');
  await restart();
  await signInIsAsked(program);
});

test('a sign-in that was ended on another device is asked for again when the window is next used, and costs no word', async () => {
  const computer = await newComputer();
  const { service } = computer;
  const program = await startSignedIn(computer);
  const { page } = program;
  const { startBlank, button, saved } = screenOf(page);
  await startBlank('Clean the vat');
  await button('+ Text').last().click();
  // A fresh login supplies the token, so the program's own session is among the others that end
  // here. The sentence below is typed after that, with the caret already in the new text block.
  await service.call('POST /auth/sign-out-others', { token: await service.logIn() });

  await page.keyboard.type('Stop the line.');
  // The focus event is sent by hand and stands for the person coming back to the window.
  await page.evaluate(() => window.dispatchEvent(new Event('focus')));
  await signInIsAsked(program);
  await page.getByLabel('Password', { exact: true }).fill(ADA.password);
  await page.keyboard.press('Enter');
  await saved();
  // The words must be both on the screen and in the library's one draft, so neither a lost field
  // nor a lost save can pass.
  expect([await page.getByLabel('Step 1 instruction').inputValue(), await everyDraftIn(computer.library)]).toEqual([
    'Stop the line.',
    [['Stop the line.']],
  ]);
});

test('the link of a reset letter starts the program and replaces the password, and no log holds it', async () => {
  const computer = await newComputer();
  const { service } = computer;
  await service.addAccount();
  await service.call('POST /auth/request-password-reset', { body: { email: ADA.email } });
  // The token has to exist before the program starts, as it is handed over in the link on the
  // command line.
  const token = service.secretFor(ADA.email, 'reset');
  const password = 'a new long password';

  const program = await computer.start({ args: [`ostrel://reset?token=${token}`] });
  const { page } = program;
  await acceptAgreement(program);
  await page.getByText('Your reset link was recognized').waitFor();
  // Enter is pressed after each field, so the first press comes while Confirm is not yet filled.
  // The anchors keep the first pattern from also matching a longer label.
  for (const label of [/^New password$/, /^Confirm/]) {
    await page.getByLabel(label).fill(password);
    await page.keyboard.press('Enter');
  }
  await signInIsAsked(program);
  await signIn(program, { ...ADA, password });
  // Joining flattens the program's output and the service's log lines into one text, which is
  // searched for both secrets.
  for (const secret of [token, password]) expect([program.output(), service.logged].join()).not.toContain(secret);
});

test('a computer without a key ring says that it will ask again, and does', async () => {
  const computer = await newComputer({ keyRing: false });
  await computer.service.addAccount();
  const program = await computer.start();
  await acceptAgreement(program);
  // Both are awaited together, because the notice may be gone again once the sign-in is through.
  await Promise.all([program.page.getByText('no key ring').waitFor(), signIn(program)]);
  expect(readdirSync(computer.userData)).not.toContain('auth.bin');
  await program.quit();
  await signInIsAsked(await computer.start());
});

test('after ten wrong passwords even the right one has to wait', async () => {
  const computer = await newComputer();
  await computer.service.addAccount();
  const program = await computer.start();
  const { page } = program;
  await acceptAgreement(program);
  // Guesses 0 to 9 go one after another through the bridge, which is quicker than the form. The
  // right password is then typed in the window, where the refusal must be readable.
  for (let n = 0; n < 10; n++) await program.bridge('authLogin', ADA.email, `guess ${n}`);

  await page.getByLabel('Email').fill(ADA.email);
  await page.getByLabel('Password', { exact: true }).fill(ADA.password);
  await page.keyboard.press('Enter');
  await page.getByText('Too many incorrect passwords. Try again in 15 minutes.').waitFor();
});

test('a foreign web page reaches the service neither directly nor under a name of its own', async () => {
  const service = await startTestService();
  // The resolver rule points the foreign name at this computer without any DNS entry, and going
  // without a proxy keeps the lookup inside the browser.
  const browser = await chromium.launch({
    executablePath: findBrowser() ?? undefined,
    args: ['--no-proxy-server', '--host-resolver-rules=MAP foreign.example 127.0.0.1'],
  });
  onTestFinished(() => browser.close());
  const page = await browser.newPage();
  // The site has pointed its name at this computer, so the browser takes the service for part of the site.
  await page.goto(service.url.replace('127.0.0.1', 'foreign.example'));

  // The function runs inside the page and cannot see the test's variables, so address and account
  // are passed in as an argument.
  await page.evaluate(
    async ({ url, account }) => {
      const signUp = { method: 'POST', body: JSON.stringify(account), headers: { 'content-type': 'application/json' } };
      // The first request goes to the page's own origin, the others across origins, two of them in
      // the mode that needs no permission to send. The browser rejects what it blocks, and
      // allSettled keeps that from ending the test.
      await Promise.allSettled([
        fetch('/auth/signup', signUp),
        fetch(`${url}/auth/signup`, signUp),
        fetch(`${url}/auth/signup`, { ...signUp, mode: 'no-cors' }),
        fetch(`${url}/health`, { mode: 'no-cors' }),
      ]);
    },
    { url: service.url, account: ADA },
  );
  // Without this line an empty log would satisfy the next check, which wants status 421 on each
  // logged request, the page load included.
  expect(service.logged.join()).toContain('POST /auth/signup');
  expect(service.logged.filter((line) => !line.includes(' 421 '))).toEqual([]);
});
