// The life of the main process, from its start to its end. The order of the steps is the point of this file;
// what the services are and how they are tied together stands in wiring.ts.

import { mkdirSync } from 'node:fs';
import type { Desktop } from '../desktop/desktop.ts';
import { errorMessage } from '../shared/errors.ts';
import { PRINT_SCHEME } from './export/print-pdf.ts';
import { setBusyLog } from './kit/busy-retry.ts';
import { diskSentenceFor } from './kit/disk-sentences.ts';
import { describeArgv } from './kit/log-words.ts';
import { logFaults, makeFatalHandler } from './kit/stdio-guard.ts';
import * as timing from './kit/step-timing.ts';
import type { Services } from './services.ts';
import { LINK_SCHEME } from './shell/opening/deep-links.ts';
import { APP_SCHEME } from './shell/pages/app-scheme.ts';
import { FRAME_SCHEME } from './shell/pages/frame-protocol.ts';
import { RESOURCE_SCHEME } from './shell/pages/resource-scheme.ts';
import type { Run } from './shell/run.ts';
import { acquireSingleInstanceLock } from './shell/single-instance.ts';
import type { LibraryChange } from './storage/watcher/burst.ts';
import { wireServices } from './wiring.ts';

const FINGERPRINT_DELAY_MS = Object.freeze({ afterStart: 9000, afterChange: 2000 });

type Wire = (desktop: Desktop, run: Run) => Services;
type Program = Services & { desktop: Desktop; run: Run };

/** Resolves when the window is on its way and the library is being watched. */
export async function main(desktop: Desktop, run: Run, wire: Wire = wireServices): Promise<void> {
  const program = load(desktop, run, wire);
  // The library needs no browser, so it is prepared while that starts.
  const browser = Promise.allSettled([desktop.life.ready()]);
  run.log('[ready] the application is loaded');
  run.log(program.gate.report());
  program.accounts.start();
  run.log(program.storage.rootLine());
  if (!(await prepareDataFolders(program))) return desktop.life.quit();
  await prepareLibrary(program);

  const [started] = await browser;
  if (started.status === 'rejected') {
    const diskTrouble = diskSentenceFor(started.reason);
    const where = desktop.life.folder('userData');
    run.log(`[fatal] ${diskTrouble ? `${where} can’t be written. ${diskTrouble}` : errorMessage(started.reason)}`);
    desktop.life.endNow(1);
  }
  startLibraryWork(program);
  openWindow(program);
  await startBackgroundWork(program);
}

/** There is no window and no network yet. */
function load(desktop: Desktop, run: Run, wire: Wire): Program {
  const { life } = desktop;
  desktop.schemes.declare([FRAME_SCHEME, APP_SCHEME, PRINT_SCHEME, RESOURCE_SCHEME]);
  life.setWindowsAppId('com.ostrel.app');
  setBusyLog(run.log);
  timing.setTimingLog(run.log);

  // Before the first line, which would be cleared away with them.
  const oldLogs = run.clearOldLogs();
  run.log('──────── app process start ────────');
  run.log(`${describeArgv(run.args)} platform=${run.platform}`);
  if (!acquireSingleInstanceLock(life, run)) life.endNow(0);
  if (oldLogs !== 'done') run.log(`[log] old logs: ${oldLogs}`);

  const program = { ...wire(desktop, run), desktop, run };
  const unanswered = program.gate.unanswered();
  if (unanswered.length > 0) throw new Error(`No room answers ${unanswered.join(', ')}.`);
  followMainWindow(program);
  life.on('allWindowsClosed', () => afterLastWindow(program));
  life.on('browserGone', (reason) => run.log(`[fatal] the browser is gone: ${reason}`));
  life.on('finishing', () => finishWrites(program));
  life.on('quitting', () => beforeTheEnd(program));
  run.onRejection(logFaults(run.log, '[unhandled] rejection'));
  const dispose = () => program.embedding.dispose();
  run.onUncaught(makeFatalHandler({ log: run.log, guard: run.stdio, dispose, quit: () => life.quit() }));
  return program;
}

/** Without these two nothing could be saved, so the user is told instead of being left with an invisible program. */
async function prepareDataFolders({ desktop, run, storage }: Program): Promise<boolean> {
  for (const folder of [desktop.life.folder('userData'), storage.root()]) {
    try {
      mkdirSync(folder, { recursive: true });
    } catch (error) {
      const reason = errorMessage(error);
      run.log(`[fatal] cannot create ${folder}: ${reason}`);
      await desktop.prompts.showError(
        'Ostrel can’t start',
        `Ostrel couldn’t create the folder ${folder}.\n\n${reason}`,
      );
      return false;
    }
  }
  return true;
}

/** No page may ask for a document before this is over. No step's failure stops the next. */
async function prepareLibrary(program: Program): Promise<void> {
  const { run, storage, library, documents } = program;
  // With the chosen library out of reach they would run over the empty default folder, and count as done.
  const migrations = storage.resolution().available ? program.migrations : undefined;
  const migrate = (tag: string, migration?: () => Promise<unknown>) =>
    migration && attempt(run, tag, async () => run.log(`[${tag}] result: ${JSON.stringify(await migration())}`));

  await attempt(run, 'working', documents.wipeAtStart);
  await migrate('pkg-migration', migrations?.toPackages);
  await attempt(run, 'rewrite-tmp-sweep', library.sweepRewriteTmp);
  await attempt(run, 'crash-temp-sweep', storage.sweepCrashTemps);
  await migrate('id-migration', migrations?.assignIds);
  await migrate('lineage-migration', migrations?.assignLineage);
  await program.versions.finishLeftPlans();
  await storage.consolidate('startup');
  await storage.establishIdentity('startup');
}

/** The window waits for none of these. Its requests about the library wait for the index. */
function startLibraryWork({ run, library, documents, libraryDownload }: Program): void {
  const indexed = library.buildIdIndex();
  void attempt(run, 'working-rescue', () => indexed.then(() => documents.rescueKeptEdits('startup')));
  void attempt(run, 'download', () => indexed.then(() => libraryDownload.start()));
}

function openWindow({ desktop, run, shell }: Program): void {
  if (!desktop.life.claimLinks(LINK_SCHEME)) run.print(`[main] ${LINK_SCHEME}:// links will not open this program`);
  shell.servePages();
  shell.launch();
  shell.openArguments(run.args, run.workingFolder);
}

async function startBackgroundWork(program: Program): Promise<void> {
  program.reconcileSweep.schedule('startup');
  await program.storage
    .startWatcher((change) => afterLibraryChange(program, change))
    .catch((error) => program.run.log(`[watcher] init failed: ${errorMessage(error)}`));
  program.fingerprintSweep.schedule('startup-backfill', FINGERPRINT_DELAY_MS.afterStart);
  void attempt(program.run, 'relocate', program.location.clearHalfCopies);
}

async function afterLibraryChange(program: Program, change: LibraryChange) {
  const { run, shell, library, documents } = program;
  program.fingerprintSweep.schedule('watcher', FINGERPRINT_DELAY_MS.afterChange, change);
  program.versions.libraryChanged();
  program.reconcileSweep.schedule('watcher');

  // The page hears of the change only when the index knows it, or it would ask for SOPs that cannot be found yet.
  const refresh = timing.start('library refresh');
  await attempt(run, 'watcher', () => timing.run(refresh, () => library.followChange(change)));
  refresh.done();
  shell.send('library-changed');
  program.libraryDownload.scheduleAfterChange();
  await attempt(run, 'hydrate-watch', () => documents.watchUnreadableChanged(change.files));
}

/** What lives with the main window. */
function followMainWindow(program: Program): void {
  const { run, shell, accounts, documents } = program;
  const once = (work: () => void) => {
    let isDone = false;
    return () => {
      if (!isDone) work();
      isDone = true;
    };
  };
  const startCapture = once(program.capture.start);
  // Its first check tells the page, which must be there to hear it.
  const startUpdater = once(program.updater.start);
  shell.onMainWindow((window) => {
    accounts.handTokenToAi();
    startCapture();
    window.page.on('loaded', startUpdater);
    // What a page was editing when it crashed or was loaded anew is not its successor's to give up.
    window.page.on('gone', (reason) => reason === 'clean-exit' || documents.forgetOpenEdits());
    window.page.on('loaded', documents.forgetOpenEdits);
    window.on('closed', () =>
      cleanUp(run, [
        () => program.popouts.closeAll(),
        documents.stopMaterializationWatches,
        () => program.embedding.dispose(),
        () => program.video.dispose(),
      ]),
    );
  });
}

/** The runtime quits by itself after this, on every system. */
function afterLastWindow({ run, storage, capture }: Program): Promise<unknown> {
  return cleanUp(run, [capture.releaseShortcuts, storage.stopWatcher]);
}

/** Nothing that is being written to the library is cut off. What would take long is called off instead. */
function finishWrites({ gate, capture, location }: Program): Promise<void> {
  capture.cancelBuilds();
  location.cancelMove();
  return gate.finishWrites();
}

function beforeTheEnd(program: Program): Promise<unknown> {
  const { run, shell, storage, documents } = program;
  run.log('[quit] cleaning up');
  return cleanUp(run, [
    () => program.stepBlur.shutDown(),
    program.capture.releaseShortcuts,
    storage.stopWatcher,
    () => program.embedding.dispose(),
    () => program.video.dispose(),
    () => program.importJobs.shutDown(),
    () => shell.editsWereGivenUp() && documents.discardOpenEdits(),
    program.eventLog.leaveLibrary,
  ]);
}

/** Starts the steps in this order; none waits for the one before it. */
function cleanUp(run: Run, steps: (() => unknown)[]): Promise<unknown> {
  return Promise.all(steps.map((step) => attempt(run, 'quit', step)));
}

/** Runs a step whose failure is worth a line in the log, and no more. */
async function attempt({ log }: Run, tag: string, step: () => unknown): Promise<void> {
  try {
    await step();
  } catch (error) {
    log(`[${tag}] FAILED: ${errorMessage(error)}`);
  }
}
