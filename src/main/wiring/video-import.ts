// Video import: the one job, its requests, and where its SOPs go. The pipeline is loaded with the first recording.

import { DEFAULT_LANGUAGE } from '../../shared/languages.ts';
import { SUPPORTED_EXTENSIONS } from '../../shared/recording.ts';
import type { Models } from '../models/models.ts';
import { checkRecording } from '../video/engine/check-recording.ts';
import type { VideoEngine } from '../video/engine/door.ts';
import { createPacer } from '../video/import/asking/pacer.ts';
import type { ImportOrder, VideoImport } from '../video/import/contract.ts';
import { createImportJobs } from '../video/import/job/jobs.ts';
import { registerImportRequests } from '../video/import/job/requests.ts';
import { keepSweeping, makeScratch, removeScratch } from '../video/import/job/scratch.ts';
import type { ImportDestination } from '../video/import/pipeline/kept.ts';
import { createPrivacyReviews } from '../video/privacy/reviews.ts';
import type { Core } from './core.ts';
import { makeReader } from './privacy.ts';
import { releaseEngine } from './video-engine.ts';

const OTHER_LIBRARY = 'This import belongs to another library. Open that library and try again.';
const OTHER_USER = 'Sign in again with the account that started this import, then try again.';
/**
 * The first character of each ending is cut off, so '.mp4' becomes 'mp4' for the file dialog.
 */
const RECORDINGS = { name: 'Screen recordings', extensions: SUPPORTED_EXTENSIONS.map((ending) => ending.slice(1)) };

type IsMakerHere = () => boolean;

/**
 * Fixes the place of an import at its start: library id, root and active folder are read once
 * here, and what comes later is compared with them or written by them. Call it while the library
 * that the import is meant for is still open.
 */
async function destinationNow(core: Core, isMakerHere: IsMakerHere): Promise<ImportDestination> {
  const { library, documents, review, gate, capabilities, root } = core;
  const { libraryId } = capabilities();
  const place = root();
  // Documents and the process all get this folder, even if the user opens another one while the
  // import runs.
  const { rel: folderRel } = await library.activeFolder();
  // A library that was moved keeps its id; one whose id is not known is told by its place.
  const isOpen = () =>
    libraryId && capabilities().libraryId ? capabilities().libraryId === libraryId : root() === place;
  return {
    // Each piece of work is its own write through the gate, so the gate is not held for the length
    // of an import.
    asWrite: (work) => gate.asWrite('drafts from a recording', work, { patient: true }),
    async refusal() {
      // The account is tested before anything is awaited. The library is compared only after the
      // gate has answered, so a switch during that wait is noticed. A wrong library also outranks
      // the gate's own error: if both apply, the user reads that another library must be opened.
      if (!isMakerHere()) return OTHER_USER;
      const refused = await gate.decide('video-import-start', {});
      return isOpen() ? (refused?.error ?? null) : OTHER_LIBRARY;
    },
    newWorkingDir: documents.makeNewWorkingDir,
    hold: (document, wd) => documents.writeNew(document, wd, { hold: true, folderRel }),
    noteForReview: async (id, note) => review.notes.set(id, note),
    holdProcess: (order) => review.holdArrivalsProcess({ ...order, folderRel }),
  };
}

/** What somebody's recording shows and says goes out in their name, or not at all. */
function aiOfMaker({ messages }: Core['ai'], isMakerHere: IsMakerHere): Pick<Core['ai'], 'messages'> {
  return {
    messages: {
      // The test is made on every call, so a sign-out halfway stops the import at its next request
      // and not only at its start. Being async, it rejects instead of throwing at the caller.
      async create(...call) {
        if (!isMakerHere()) throw new Error(OTHER_USER);
        return messages.create(...call);
      },
    },
  };
}

export function wireVideoImport(core: Core, models: Models, engine: VideoEngine) {
  const { accounts, desktop, run, folders, gate, shell, preferences, ai, send } = core;
  const { clock, log } = run;
  const { guardedHandle } = gate;
  const pacer = createPacer({ clock, log });
  /** Of the import that is shown. */
  let isMakerHere: IsMakerHere = () => true;

  // Runs once for each import order and gathers all that the pipeline needs: the texts for new
  // documents, the maker, the destination and a reviewer. Preferences are read here, so a later
  // change does not touch an import under way.
  async function prepare(order: ImportOrder): Promise<VideoImport> {
    const { default_author, default_department, working_language } = preferences.getPreferences();
    const meta = {
      author: default_author ?? '',
      department: default_department ?? '',
      language: working_language || DEFAULT_LANGUAGE,
    };
    // Must come before the first await, or a change of account during the wait could make somebody
    // else the maker. The import keeps `isHere` for itself, while the shared `isMakerHere` is
    // replaced by the next import and serves the account listener.
    const isHere = accounts.rememberUser();
    isMakerHere = isHere;
    const destination = await destinationNow(core, isHere);
    const { videoToProcedures } = await import('../video/import/pipeline/pipeline.ts');
    return videoToProcedures(order, {
      engine,
      ai: aiOfMaker(ai, isHere),
      pacer,
      reviewer: reviews.forImport(),
      destination,
      meta,
      clock,
      log,
    });
  }

  // `jobs` has to be made before `reviews`, which takes `jobs.privacyDone` at once. The way back,
  // from `prepare` to `reviews`, is followed only when an import is prepared, and by then both
  // exist.
  const jobs = createImportJobs({
    prepare,
    makeScratch: () => makeScratch(folders.temp),
    removeScratch,
    cancelEngine: () => engine.cancel(),
    releaseEngine: () => releaseEngine(engine),
    send,
    clock,
    log,
  });
  const reviews: ReturnType<typeof createPrivacyReviews> = createPrivacyReviews({
    guardedHandle,
    send,
    log,
    privacyDone: jobs.privacyDone,
    makeReader: () => makeReader(core, models),
  });

  // A sign-out alone ends no import: its maker may only have to sign in again.
  accounts.onAccount(() => isMakerHere() || jobs.forget());

  async function pickFile(): Promise<string | null> {
    const owner = shell.mainWindow();
    // Without a main window no dialog opens, and the answer is null.
    return owner && desktop.prompts.openFile(owner, { title: 'Import a screen recording', kinds: [RECORDINGS] });
  }
  registerImportRequests({ guardedHandle, jobs, pickFile, checkRecording, log });
  // The sweep covers the same temp folder in which `makeScratch` works, so it is told which
  // folders the jobs still hold.
  keepSweeping({ dir: folders.temp, keep: jobs.scratchDirs, clock, log });

  return {
    async shutDown(): Promise<void> {
      // The wait lets the jobs finish their shutdown first; the log line is written only if
      // folders were removed.
      const { length } = await jobs.shutdown();
      if (length > 0) log(`[video] quit: ${length} import scratch folder(s) removed`);
    },
  };
}
