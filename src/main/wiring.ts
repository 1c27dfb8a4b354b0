// Builds each room once and ties them together, a wing at a time (see wiring/). A room reaches one that is built after
// it only through a function, which nobody calls before all of them stand.

import type { Desktop } from '../desktop/desktop.ts';
import { errorMessage } from '../shared/errors.ts';
import { createAccounts } from './accounts/accounts.ts';
import type { ProcessRequestsRoom } from './process-requests/process-requests.ts';
import type { Services } from './services.ts';
import type { Run } from './shell/run.ts';
import { moveFavorites } from './shell/settings/favorites.ts';
import { wireAuthoring } from './wiring/authoring.ts';
import { type CaptureWing, wireCapture } from './wiring/capture.ts';
import { type Core, wireCore } from './wiring/core.ts';
import { type DuplicatesWing, wireDuplicates } from './wiring/duplicates.ts';
import { type EventLogWing, type FoundEngine, wireEventLog } from './wiring/event-log.ts';
import { wireExport } from './wiring/export.ts';
import { type Location, wireLocation } from './wiring/location.ts';
import { wireModels } from './wiring/models.ts';
import { wireOrganisations } from './wiring/organisations.ts';
import { wireProcesses } from './wiring/processes.ts';
import { wireUpdates } from './wiring/updates.ts';
import { wireVersions } from './wiring/versions.ts';
import { releaseEngine, wireVideoEngine } from './wiring/video-engine.ts';
import { wireVideoImport } from './wiring/video-import.ts';

/** A test's own `makeAccounts` hands the accounts its network and its clock. */
export function wireServices(
  desktop: Desktop,
  run: Run,
  makeAccounts = createAccounts,
  engine?: FoundEngine,
): Services {
  const core = wireCore(
    desktop,
    run,
    {
      replaceShortcuts: (pair) => capturing.capture.replaceShortcuts(pair),
      stepBlur: () => capturing.stepBlur,
      processes: () => processes,
      logging: () => logging,
      engine,
      duplicates: () => duplicates,
    },
    makeAccounts,
  );
  const models = wireModels(core);
  const video = wireVideoEngine(core, models);
  const capturing: CaptureWing = wireCapture(core, models);
  const duplicates: DuplicatesWing = wireDuplicates(core, models);
  wireAuthoring(core, capturing);
  const { exports, popouts } = wireExport(core);
  const processes: ProcessRequestsRoom = wireProcesses(core, exports);

  const { storage, library, documents, versions } = core;
  const services = coreServices(core);

  const logging: EventLogWing = wireEventLog(core, processes);
  const { eventLog, reconcileSweep } = logging;

  // What follows a change of the library's place, in this order. No page can write until the last step has ended.
  const location: Location = wireLocation(core, eventLog, [
    ({ sameLibrary, from, to }) => sameLibrary && moveFavorites(core.preferences, from, to),
    ({ action }) => action !== 'move' && popouts.closeAll(),
    services.library.sweepRewriteTmp,
    storage.sweepCrashTemps,
    ({ action }) => storage.consolidate(action),
    ({ action }) => storage.establishIdentity(`root-change (${action})`),
    () => void location.download.start().catch((error) => run.log(`[download] ${errorMessage(error)}`)),
    storage.restartWatcher,
    library.rootChanged,
    versions.finishLeftPlans,
    documents.rootChanged,
    duplicates.rootChanged,
    () => reconcileSweep.schedule('startup'),
  ]);
  wireOrganisations(core, location, capturing);

  return {
    ...services,
    popouts,
    video: { dispose: () => releaseEngine(video) },
    importJobs: wireVideoImport(core, models, video),
    fingerprintSweep: { schedule: duplicates.scheduleSweep },
    embedding: duplicates,
    capture: capturing.capture,
    stepBlur: capturing.stepBlur,
    location,
    libraryDownload: location.download,
    reconcileSweep,
    eventLog,
    updater: wireUpdates(core),
    ...wireVersions(core),
  };
}

function coreServices({ run, gate, shell, storage, documents, accounts, ai, packages, library, root }: Core) {
  async function sweepRewriteTmp(): Promise<void> {
    const { removed, skipped, error } = await packages.sweepRewriteTmp(root());
    if (error) run.log(`[rewrite-tmp-sweep] error: ${error}`);
    if (removed > 0) run.log(`[rewrite-tmp-sweep] removed=${removed} skipped=${skipped}`);
  }

  function handTokenToAi(): void {
    if (!accounts.signOutPending()) ai.setToken(accounts.tokenAtHand());
  }

  return {
    gate,
    shell,
    storage,
    documents,
    accounts: { start: accounts.start, handTokenToAi },
    library: { sweepRewriteTmp, buildIdIndex: library.index.build, followChange: library.index.follow },
  };
}
