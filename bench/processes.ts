// Processes in a library of 2,000 SOPs: opening one, finding those that use an SOP, typing a note, and a PDF package.

import { mkdtempSync, rmSync } from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import { ensureBuilt } from '../scripts/build-pages.ts';
import { createExports } from '../src/main/export/export.ts';
import { PRINT_SCHEME } from '../src/main/export/print-pdf.ts';
import { createProcessExport } from '../src/main/export/process/process-export.ts';
import { createFrameCache } from '../src/main/pictures/frame-cache.ts';
import { createSandboxDecoder } from '../src/main/pictures/sandbox-decoder.ts';
import { APP_SCHEME } from '../src/main/shell/pages/app-scheme.ts';
import { systemClock } from '../src/shared/clock.ts';
import type { ExportResult } from '../src/shared/export.ts';
import { allDocs } from '../src/shared/listing.ts';
import { startRig } from '../test/desktop/rig.ts';
import { openWindow } from '../test/desktop/site.ts';
import { acceptAgreement, signIn } from '../test/roads/first-steps.ts';
import { startRoom } from '../test/support/documents-room.ts';
import { button, item, textField } from '../test/support/locators.ts';
import { addProcessRequests, noteStep, sopStep, writeProcess } from '../test/support/process-room.ts';
import { pngPicture, writeSop } from '../test/support/sop-package.ts';
import { startTestService } from '../test/support/test-service.ts';
import { registerLibrary } from '../test/support/test-team.ts';
import { type Line, median, medianMs } from './line.ts';
import { fillLibrary } from './support/filled-library.ts';
import { keyToScreenMs } from './support/in-page.ts';
import { openStage } from './support/subjects.ts';

/**
 * Measures work on processes in three parts, run one after another under a temporary folder that
 * measure() makes and removes. Each part answers lines that pair a figure (ours) with a baseline
 * taken in the same run (limit), and aim is the ratio allowed between them. The library and
 * package parts ask a documents room held in this very process, whereas the typing part starts a
 * browser page and then the whole program and presses real keys in both.
 */
async function libraryLines(home: string): Promise<Line[]> {
  await fillLibrary(path.join(home, 'library'), 2000, 2 ** 10);
  const room = await startRoom({ home });
  const { openProcess } = addProcessRequests(room);
  const list = () => room.ask('library-list');
  const steps = allDocs((await list()).tree).map(({ id, title }) => sopStep({ lineage_id: id, title, version: '1.0' }));
  const long = writeProcess(room.root, 'long', { steps: steps.slice(0, 200) });
  const against = 'a repeated listing';
  // Both figures are medians of nine, and the listing covers the whole library while the process
  // holds 200 of its SOPs. With an aim of 2.5, a listing of 40 ms would allow 100 ms for the
  // opening.
  const opening = { ours: await medianMs(9, () => openProcess(long)), limit: await medianMs(9, list) };

  // Each process takes a window of 20 steps that starts one SOP later than the last. The SOP at
  // index 50 is therefore in process_31 to process_50, and also in the long process above, so the
  // search has both hits and misses to tell apart.
  for (let at = 0; at < 200; at++) writeProcess(room.root, `process_${at}`, { steps: steps.slice(at, at + 20) });
  const find = () => room.ask('process-containing', { lineageId: steps[50]?.ref_lineage_id });
  // The listing is timed afresh here, so that both sides are measured with the 200 added processes
  // in place.
  const finding = { ours: await medianMs(9, find), limit: await medianMs(9, list) };
  return [
    { name: 'opening a process of 200 SOPs', ...opening, against, aim: 2.5 },
    { name: 'which of 200 processes use an SOP', ...finding, against, aim: 1.5 },
  ];
}

async function typingLine(folder: string): Promise<Line> {
  await ensureBuilt();
  // The stack disposes in reverse order: first the program, then the service it talks to, and last
  // the stage, whose close() deletes the home folders that the running subjects use. A failure
  // halfway still stops whatever was started.
  await using cleanUp = new AsyncDisposableStack();
  const stage = cleanUp.adopt(await openStage(), (opened) => opened.close());
  const bare = await stage.start('bare');
  await bare.page.setContent('<textarea rows="20" cols="80"></textarea>');
  await bare.page.locator('textarea').click();
  // A pause of 60 ms replaces the default meant for autosaves, which leaves burst × 10 ms between
  // bursts: none after the first, 150 ms after the last. The bare page is stopped even if the
  // typing fails, and before the program starts, so the two never compete for the processor.
  const limit = median(await keyToScreenMs(bare.page, 60).finally(bare.stop));

  const service = cleanUp.adopt(await startTestService({ dataDir: path.join(folder, 'service') }), (it) => it.stop());
  await registerLibrary({ service, library: path.join(folder, 'Ostrel') });
  const steps = Array.from({ length: 500 }, (_, at) => noteStep(`Note ${at}`, 'Check the seal. '.repeat(20)));
  writeProcess(path.join(folder, 'Ostrel'), 'long', { steps });
  const program = await stage.start('program', { OSTREL_SERVICE_URL: service.url, OSTREL_DOCUMENTS: folder });
  cleanUp.defer(program.stop);
  const { page } = program;
  await acceptAgreement(program);
  await signIn(program);
  await item(page, 'long').click();
  await button(page, 'Edit').click();
  await button(page, 'Edit note').click();
  await textField(page, 'The step, written out').click();
  const ours = median(await keyToScreenMs(page, 60));
  await button(page, 'Cancel').click();
  return { name: 'a key in a note, with 500 steps', ours, limit, against: 'a bare text area', aim: 2 };
}

/**
 * Turns a reply that reports failure into a thrown error. Without it, an export that gave up early
 * would be timed as a very fast one.
 */
async function written(exporting: Promise<ExportResult>): Promise<void> {
  const reply = await exporting;
  if (!reply.ok) throw new Error(reply.error);
}

async function packageLines(home: string): Promise<Line[]> {
  await using cleanUp = new AsyncDisposableStack();
  const rig = await startRig({ '/index.html': '' }, { schemes: [APP_SCHEME, PRINT_SCHEME] });
  cleanUp.defer(rig.stop);
  const steps = [1, 2, 3].map((at) => ({ instruction: 'Press Save.', picture: pngPicture(1280, 720, [at, 90, 200]) }));
  const files = Array.from({ length: 20 }, (_, at) => path.join(home, 'library', `sop_${at}.ostrel`));
  const sops = await Promise.all(files.map((file) => writeSop(file, { steps })));
  const room = await startRoom({ home });
  // Answers the save prompt with a fixed path, so that no export waits for a person.
  const prompts = { ...rig.desktop.prompts, saveFile: async () => path.join(home, 'out.pdf') };
  const around = { ...room, ...room.given, desktop: { ...rig.desktop, prompts } };
  const decode = createSandboxDecoder({ desktop: rig.desktop, clock: systemClock });
  const exports = createExports({
    ...around,
    ...createFrameCache({ dir: path.join(home, 'cache'), decode, progress() {}, print() {} }),
    translate: () => Promise.reject(new Error('The bench translates nothing.')),
    preferences: () => ({}),
  });
  const { exportProcess } = createProcessExport({ ...around, ...addProcessRequests(room), exports });
  const owner = await openWindow(rig.desktop);
  const request = { ...writeProcess(room.root, 'week', { steps: sops.map(sopStep) }), format: 'pdf', mode: 'package' };
  const exportPackage = () => written(exportProcess(request, owner));
  const megabytes = () => process.memoryUsage.rss() / 2 ** 20;

  // The baseline exports the same 20 SOPs singly, each awaited before the next, so it is the sum
  // of their times.
  const limit = await medianMs(1, async () => {
    for (const { id } of sops) await written(exports.exportSop('pdf', { slug: id }, owner));
  });
  const ours = await medianMs(1, exportPackage);
  // Read after the first package, so that what is loaded once already counts as the baseline. The
  // second reading comes after the repeats; from 500 MB, growth up to 600 MB is within the aim of
  // 1.2.
  const before = megabytes();
  await medianMs(2, exportPackage);
  return [
    { name: 'a PDF package of 20 SOPs', ours, limit, against: 'their single exports', aim: 1.2 },
    { name: 'memory after 3 more', ours: megabytes(), limit: before, against: 'before them', unit: 'MB', aim: 1.2 },
  ];
}

export async function measure(): Promise<Line[]> {
  const folder = mkdtempSync(path.join(os.tmpdir(), 'ostrel-processes-'));
  try {
    // The elements of the array are awaited in order, so no part runs while another is being
    // timed.
    return [
      ...(await libraryLines(path.join(folder, 'large'))),
      await typingLine(folder),
      ...(await packageLines(path.join(folder, 'package'))),
    ];
  } finally {
    // Runs on failure too. The retries help where a file is still held for a moment by a process
    // that has just ended.
    rmSync(folder, { recursive: true, force: true, maxRetries: 10 });
  }
}
