// Closing the window in the middle of long work: the person is asked, and then nothing of it stays behind.

import { globSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { TWO_PROCEDURES } from '../support/recordings.ts';
import { pngPicture, writeSop } from '../support/sop-package.ts';
import { tempFolder } from '../support/temp-folder.ts';
import { answerDialog } from './dialogs.ts';
import { startSignedIn } from './first-steps.ts';
import { type Computer, newComputer, type Program } from './program.ts';
import { screenOf } from './screen.ts';

/**
 * Closes the window while work is under way and checks what is left afterwards. One test does so
 * during an export and during an import, and expects no process and no half-made file. The other
 * does so during an approval on a slowed disk, and expects the work to be completed although the
 * program is started again at once. In both, the close may come only after the work has visibly
 * begun, so each waits for a sign of that first.
 */
const TITLE = 'Clean the vat';
/**
 * The export has to be still at work when the window is asked to close, twice over, hence many
 * large pictures.
 */
const PHOTOS = 40;

/** The processes that were started for this computer and still run. */
function stillRunning({ home }: Computer): string[] {
  // The home folder is made for one computer, so its HOME entry marks the processes that inherited
  // it. The entries in environ are separated by NUL characters, and /proc in this form is why the
  // test runs on Linux only.
  return readdirSync('/proc').filter((id) => {
    try {
      return readFileSync(`/proc/${id}/environ`, 'utf8').split('\0').includes(`HOME=${home}`);
    } catch {
      // Not every name in /proc is a process, and a process may end or refuse to be read; none of
      // these count.
      return false;
    }
  });
}

async function beginExport(program: Program) {
  const { page } = program;
  const { button, says } = screenOf(page);
  await page.getByRole('option', { name: TITLE }).click();
  await button('Export').click();
  await page.getByRole('radio', { name: 'PDF Document' }).check();
  await button('Export PDF').click();
  await answerDialog(program, 'Save');
  await says(/^Preparing images/);
}

async function beginImport(program: Program) {
  const { button, says } = screenOf(program.page);
  await button('New Video').click();
  await program.page.getByText('Choose a video').click();
  await answerDialog(program, 'Open', (dialog) => dialog.getByLabel('Path').fill(TWO_PROCEDURES));
  await says('What should we pull from this?');
}

test.runIf(process.platform === 'linux').each([
  ['Your export isn’t finished', beginExport],
  ['Your recording is still being read', beginImport],
])('“%s”: who closes the window all the same leaves no process and no file', async (...road) => {
  const [question, begin] = road;
  const library = tempFolder();
  const steps = Array.from({ length: PHOTOS }, () => ({ instruction: 'Drain.', picture: pngPicture(1440, 900) }));
  await writeSop(path.join(library, 'vat.ostrel'), { title: TITLE, steps });
  const computer = await newComputer({ library });
  const program = await startSignedIn(computer);
  const { button, says } = screenOf(program.page);

  await begin(program);
  await program.askToClose();
  await says(question);
  await button('Keep Ostrel open').click();
  // The work must have gone on after the refusal, or the question would not come a second time.
  await program.askToClose();
  await button('Close and stop it').click();
  expect(await program.ended).toBe(0);
  // The exit code speaks for the main process alone; its helpers may take a moment longer to
  // disappear.
  await expect.poll(() => stillRunning(computer)).toEqual([]);
  const left = globSync(['tmp/ostrel*', 'Documents/**/*.*'], { cwd: computer.home });
  // The one entry that may remain carries the user's number, such as tmp/ostrel-1000 for user
  // 1000.
  expect(left).toEqual([`tmp/ostrel-${process.getuid?.()}`]);
});

test('who closes the window in the middle of an approval and starts again at once finds all of it', async () => {
  const library = tempFolder();
  const fault = path.join(tempFolder(), 'fault');
  const env = {
    NODE_OPTIONS: `--import ${import.meta.resolve('./faulty-disk.ts')}`,
    FAULT_FILE: fault,
    FAULT_FOLDER: library,
  };
  const computer = await newComputer({ library, env });
  const program = await startSignedIn(computer);
  const blank = { author: '', department: '' };
  const ids: string[] = [];
  for (let made = 0; made < 8; made++) {
    const draft = await program.bridge('documentCreateBlank', blank);
    ids.push(draft.ok ? draft.id : '');
  }
  const group = await program.bridge('arrivalsProcessGroup', ids, 'Week');
  // Written only now, so the sign-in and the eight drafts come before the slowing is asked for.
  writeFileSync(fault, 'slow');
  // Not awaited, because the window closes while the call is open; the catch keeps that rejection
  // from failing the test.
  program.bridge('arrivalsProcessAdmit', group.ok ? group.id : '').catch(() => {});
  await expect.poll(() => globSync('*.ostrel', { cwd: library }).length).toBeGreaterThan(0);
  await program.askToClose();

  // The first program's end is deliberately not awaited before this start, so that the two can
  // overlap.
  const next = await computer.start();
  expect([await program.ended, globSync('*.ostrel', { cwd: library }).length]).toEqual([0, ids.length]);
  await next.page.getByRole('option', { name: 'Week' }).waitFor();
  // Shows that the second program met the first still at work; the count of files alone would also
  // be right had they run one after the other.
  expect(next.output()).toContain('waiting for it');
});
