// A library of 20,000 SOPs must feel like one of 20: the start, the first rows, and typing while saves run.

import { randomBytes } from 'node:crypto';
import { mkdtempSync, rmSync } from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import { ensureBuilt } from '../scripts/build-pages.ts';
import { acceptAgreement, signIn } from '../test/roads/first-steps.ts';
import { button } from '../test/support/locators.ts';
import { writeSop } from '../test/support/sop-package.ts';
import { startTestService, type TestService } from '../test/support/test-service.ts';
import { registerLibrary } from '../test/support/test-team.ts';
import { type Line, median, medianMs, percentile } from './line.ts';
import { fillLibrary, fillLog, forEveryFile, readManifestBytes, recordsOf } from './support/filled-library.ts';
import { keyToScreenMs, paintedAt } from './support/in-page.ts';
import { openStage, type Running } from './support/subjects.ts';

/**
 * Runs the real program over a library of 20 SOPs and then over one of 20,000, with the same
 * service but separate folders. In each, a first start signs in, the library is filled while no
 * program runs, five starts are timed, and a last one is kept for typing. The small library's
 * results then serve as the limits for the large one.
 */
const STARTS = 5;

/**
 * The one SOP written by hand. Its row is both the sign that the list has been drawn and the
 * document that is typed into.
 */
const typedIn = ({ page }: Running) => page.getByRole('option', { name: 'Typed in' });

async function typeWithPauses(program: Running) {
  await typedIn(program).click();
  await button(program.page, 'Edit').click();
  await program.page.getByLabel('Step 1 instruction').click();
  const before = program.busyMs();
  const times = await keyToScreenMs(program.page, 1500);
  // `busyMs` is a running total, so the difference leaves out the start and the opening of the
  // editor.
  return { slowKeyMs: percentile(times, 0.95), busyMs: program.busyMs() - before };
}

async function liveWith(sops: number, documents: string, service: TestService) {
  // Disposal runs backwards, also after an error: the last program stops before its stage is
  // closed.
  await using cleanUp = new AsyncDisposableStack();
  const stage = cleanUp.adopt(await openStage(), (opened) => opened.close());
  const env = {
    OSTREL_SERVICE_URL: service.url,
    OSTREL_DOCUMENTS: documents,
    OSTREL_VAULT_KEY: randomBytes(32).toString('hex'),
  };
  const library = path.join(documents, 'Ostrel');

  await registerLibrary({ service, library });
  const first = await stage.start('program', env);
  await acceptAgreement(first);
  await signIn(first);
  await writeSop(path.join(library, 'Typed in.ostrel'), { steps: ['Drain.'], updated_at: '2026-12-01T08:00:00.000Z' });
  await typedIn(first).click();
  // A trial click waits until the button could be clicked but doesn't press it, which shows that
  // the SOP has opened. `finally` stops the program even when the wait fails.
  await button(first.page, 'Edit').click({ trial: true }).finally(first.stop);
  await fillLog(library, recordsOf(await fillLibrary(library, sops, 256)));

  const [painted, rows]: [number[], number[]] = [[], []];
  for (let start = 0; start < STARTS; start++) {
    const program = await stage.start('program', env);
    await typedIn(program).waitFor({ timeout: 120_000 });
    // Taken before the page is asked anything, so that question doesn't count. `paintedAt` gives a
    // point in time, so it can be read this late.
    rows.push(Date.now() - program.startedAt);
    painted.push((await program.page.evaluate(paintedAt)) - program.startedAt);
    await program.stop();
  }
  const program = cleanUp.adopt(await stage.start('program', env), (running) => running.stop());
  // The properties are worked out in order: typing is over before the plain loop starts to read
  // the disk.
  return {
    paintedMs: median(painted),
    rowsMs: median(rows),
    ...(await typeWithPauses(program)),
    plainLoopMs: await medianMs(1, () => forEveryFile(library, readManifestBytes)),
  };
}

export async function measure(): Promise<Line[]> {
  await ensureBuilt();
  await using cleanUp = new AsyncDisposableStack();
  const folder = mkdtempSync(path.join(os.tmpdir(), 'ostrel-bench-'));
  // Deferred first, so it runs last, once the service has stopped using the folder. The retries
  // are for files that are still locked for a moment.
  cleanUp.defer(() => rmSync(folder, { recursive: true, force: true, maxRetries: 10 }));
  const service = cleanUp.adopt(await startTestService({ dataDir: path.join(folder, 'service') }), (it) => it.stop());

  const small = await liveWith(20, path.join(folder, 'small'), service);
  const large = await liveWith(20_000, path.join(folder, 'large'), service);
  const against = 'a library of 20';
  // The rows have a limit made of two parts. With 600 ms to paint the small library and 1,400 ms
  // for the loop over the large one, it is 2,000 ms, and an aim of 1.3 accepts up to 2,600.
  return [
    { name: 'start to paint, 20,000 SOPs', ours: large.paintedMs, limit: small.paintedMs, against, aim: 1.1 },
    {
      name: 'start until the rows show',
      ours: large.rowsMs,
      limit: small.paintedMs + large.plainLoopMs,
      against: 'the window and a plain loop over the same bytes',
      aim: 1.3,
    },
    { name: '95 of 100 keys, saves running', ours: large.slowKeyMs, limit: small.slowKeyMs, against, aim: 1.5 },
    { name: 'main process busy meanwhile', ours: large.busyMs, limit: small.busyMs, against, aim: 1.5 },
  ];
}
