/*
 * Drives the program as a user's computer would, and judges it by its window, its printed output,
 * its exit code and its log file. Each test makes its own computer with newComputer and starts the
 * program on it; a later start on the same computer finds what the earlier one left, which is how
 * the tests of the kill and the blocked folder work. Calls through program.bridge go by way of the
 * page, so they also show whether the page is still allowed to ask. Output is matched by its exact
 * words, so rewording a log line in the program breaks tests here.
 */
import { globSync, readFileSync, rmSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { loadableUrl } from '../../src/shared/page-address.ts';
import { pngPicture, writeSop } from '../support/sop-package.ts';
import { putFiles, tempFolder } from '../support/temp-folder.ts';
import { signUp, startSignedIn } from './first-steps.ts';
import { newComputer, type Program } from './program.ts';
import { screenOf } from './screen.ts';

/**
 * Splitting leaves one piece more than there are matches: words found once give two pieces, so 1,
 * and words not found give one piece, so 0.
 */
const count = (program: Program, words: string) => program.output().split(words).length - 1;

test('the program starts in order, shows its page, and quits cleanly', async () => {
  const computer = await newComputer({ keyRing: false });
  const program = await computer.start();
  await program.page.getByLabel('I have read and agree').waitFor();
  expect(await program.bridge('apiHealth')).toEqual({ ok: true, service: 'ostrel-api', version: '2.0.0' });
  // The program must have ended before the log is read, since the last expected line is written
  // while quitting.
  expect(await program.quit()).toBe(0);
  expect(program.faults).toEqual([]);

  const inOrder = [
    'app process start',
    '[singleton] lock acquired on attempt 1/10',
    '[ready]',
    'channel(s) registered; 0 undeclared',
    `[storage-root] active root (default): ${computer.library}`,
    '[launch] setupDone=false allGranted=true',
    '[startApp] creating main window',
    '[watcher] start',
    '[quit] cleaning up',
  ];
  // With no log file the name is empty and the read below throws, so a missing log fails the test.
  const [logFile = ''] = globSync(path.join(computer.home, 'tmp', '*', 'ostrel_startup.log'));
  const lines = readFileSync(logFile, 'utf8').split('\n');
  // Each log line is replaced by the phrases it contains, so the result lists them as they
  // happened. Equality therefore demands the right order and exactly one appearance of each: a
  // phrase logged twice fails as surely as a missing one.
  expect(lines.flatMap((line) => inOrder.filter((words) => line.includes(words)))).toEqual(inOrder);
  expect(lines.filter((line) => /FAILED|\[fatal\]|refused/.test(line))).toEqual([]);
});

test('only the program’s own page is served, and it reaches only pictures of the library', async () => {
  const computer = await newComputer();
  putFiles(computer.library, { 'pump.png': pngPicture(3, 2) });
  // The same picture as in the library, so only its place can explain why it does not load.
  const outside = tempFolder({ 'private.png': pngPicture(3, 2) });
  const program = await computer.start();
  const { page } = program;

  // Loads the file as a picture inside the page and gives its width, or null if it cannot be
  // loaded or decoded. Encoding turns the slashes of the path into %2F, so the whole path stays
  // one segment of the address.
  const widthOf = (file: string) =>
    page.evaluate(
      async (src) => {
        const picture = Object.assign(new Image(), { src, crossOrigin: 'anonymous' });
        return picture.decode().then(
          () => picture.width,
          () => null,
        );
      },
      loadableUrl(`ostrel://frame/${encodeURIComponent(file)}`),
    );
  expect(await widthOf(path.join(computer.library, 'pump.png'))).toBe(3);
  expect(await widthOf(path.join(outside, 'private.png'))).toBeNull();

  // An empty frame shares its parent's origin, so the page can reach into it and call the bridge
  // from there. The promise is left pending here and its rejection is checked below.
  const fromSubFrame = page.evaluate(() => {
    const frame = document.body.appendChild(document.createElement('iframe'));
    return Object(frame.contentWindow).ostrelApp.prefsGet();
  });
  await expect(fromSubFrame).rejects.toThrow("IPC 'prefs-get' refused: not the top frame");

  // The pattern wants the line to end right after "http:", so it also proves that the rest of the
  // address, with its query, is not printed.
  await page.evaluate(() => location.assign('http://example.org/?secret'));
  await program.printed(/\[nav\] refused top-frame navigation to http:\n/);
  expect(await program.bridge('apiHealth')).toMatchObject({ ok: true });

  // Only the address changes; the document and its bridge stay the same, so the refusal shows that
  // the address counts at the time of the call. This step comes last because the page keeps that
  // address.
  await page.evaluate(() => history.replaceState(null, '', '/another.html'));
  await expect(program.bridge('prefsGet')).rejects.toThrow("IPC 'prefs-get' refused: untrusted page");
});

test('a second start hands its file to the running program, once, and ends', async () => {
  const computer = await newComputer();
  const program = await startSignedIn(computer);
  const downloads = tempFolder();
  await writeSop(path.join(downloads, 'mailed.ostrel'), { title: 'From a colleague', steps: ['Close the valve'] });

  // The name is relative and the file lies in the second start's working folder, so it opens only
  // if it is resolved against that folder and not the running program's.
  expect(await computer.launch({ args: ['mailed.ostrel'], cwd: downloads }).ended).toBe(0);
  await program.page.getByText('Close the valve').waitFor();
  expect(count(program, '[open-file] loose view-only open')).toBe(1);
});

test('a new user stays signed in after a kill, and a double-clicked SOP opens at the next start', async () => {
  const computer = await newComputer();
  const first = await computer.start();
  await signUp(first, computer.service);
  // A kill, unlike a quit, leaves no time for cleaning up, so the sign-in must already be on disk.
  await first.kill();

  const file = path.join(computer.library, 'pump.ostrel');
  await writeSop(file, { title: 'Start the pump', steps: ['Open the inlet'] });
  const second = await computer.start({ args: [file] });
  expect(await screenOf(second.page).field('Step 1 instruction').inputValue()).toBe('Open the inlet');
});

test('a page that crashes over unsaved work comes back, and the window can be closed', async () => {
  const program = await (await newComputer()).start();
  await program.page.getByLabel('I have read and agree').waitFor();
  await program.bridge('setUnsavedState', true);
  // This call waits for its answer, so the unsaved state sent before it has arrived by the time
  // the page is crashed.
  await program.bridge('apiHealth');

  const session = await program.page.context().newCDPSession(program.page);
  // A crashed page may never answer, so the command is not awaited and its failure is ignored; the
  // printed line tells when the crash was noticed.
  session.send('Page.crash').catch(() => {});
  await program.printed(/the page is gone .*; loading it again/);

  // Playwright gives a crashed page up for good, so it has to look anew.
  const page = await program.reconnect();
  await page.getByLabel('I have read and agree').waitFor();
  // Runs the page's beforeunload handlers, as closing the window by hand does. Unsaved state left
  // over from before the crash could hold the window open here.
  await page.close({ runBeforeUnload: true });
  expect(await program.ended).toBe(0);
});

test('a library folder that cannot be made is explained, and does not block the next start', async () => {
  const computer = await newComputer();
  putFiles(computer.home, { 'Documents/Ostrel': 'a file in the way' });
  const blocked = computer.launch();
  const dialog = await blocked.dialog();
  await dialog.getByText(`Ostrel couldn’t create the folder ${computer.library}.`).waitFor();
  // The program may end while the click is still being carried out, which makes Playwright report
  // a failure. What matters is that the process ends, awaited next.
  await dialog
    .getByRole('button')
    .click()
    .catch(() => {});
  await blocked.ended;

  // Without the recursive option this removes a file but throws on a folder or on nothing, so it
  // also checks that the blocked start left the file as it was.
  rmSync(computer.library);
  const program = await computer.start();
  expect(program.output()).toContain('lock acquired on attempt 1/10');
});
