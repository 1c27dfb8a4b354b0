// The event log, the sweep that looks after it and, where somebody has supplied an engine module, its shadow.

import path from 'node:path';
import type { Preferences } from '../../shared/preferences.ts';
import { createEventLog, type EventLog } from '../event-log/event-log.ts';
import { createReconcileSweep } from '../event-log/reconcile-sweep.ts';
import type { Shadow, startShadow } from '../event-log/shadow/shadow.ts';
import type { ProcessRequestsRoom } from '../process-requests/process-requests.ts';
import type { HistoryRead } from '../versions/surroundings.ts';
import type { Core } from './core.ts';

export interface EventLogWing {
  /**
   * Kept by the caller so that the rooms built earlier can reach it through their own functions
   * once everything is wired.
   */
  eventLog: EventLog;
  reconcileSweep: { schedule(reason: string): void };
  /**
   * Absent when no shadow runs, so whoever reports a read has to call it with `?.`.
   */
  onHistoryRead?(read: HistoryRead): void;
}

/** The module's file, and the code that would not be loaded without one. */
export interface FoundEngine {
  file: string;
  startShadow: typeof startShadow;
}

/** The preferences are the user's own, and a change of them holds from the next start. */
export function shadowWith({ file, startShadow }: FoundEngine, preferences: Preferences, userDataDir: string): Shadow {
  // Both switches count as on unless the preference is exactly `false`: a missing value compares
  // unequal to `false` and gives `true`. `decideOff` is handed on as it stands, without a default.
  return startShadow({
    addonPath: file,
    logDir: path.join(userDataDir, 'engine-shadow'),
    enabled: preferences.engineShadow !== false,
    decide: preferences.engineDecides !== false,
    decideOff: preferences.engineDecidesOff,
  });
}

/**
 * The module is imported only when somebody asks, so a start without an engine does not load it.
 * The state is built with no addon path, and its own `status()` answers, which keeps the reply in
 * the shape that the page gets from a shadow.
 */
async function statusWithoutEngine() {
  return (await import('../event-log/shadow/shadow-state.ts')).createShadowState({ addonPath: null }).status();
}

export function wireEventLog(core: Core, processes: Pick<ProcessRequestsRoom, 'nameConflictCopies'>): EventLogWing {
  const { desktop, run, gate, shadow, storage, library, packages, versions, accounts, root } = core;
  const { clock, submitLog: log } = run;
  // Undefined without a shadow; the optional calls below then leave the comparison and the history
  // hook unset.
  const foldReads = shadow?.foldReads({
    index: library.index,
    store: versions.store,
    // `eventLog` is declared further down and itself needs `foldReads`. The function breaks that
    // circle, but it must not be called before `createEventLog` has returned.
    records: () => eventLog.records(),
  });
  const eventLog: EventLog = createEventLog({
    root,
    library,
    packages,
    clock,
    log,
    userDataDir: core.folders.userData,
    appVersion: desktop.life.version,
    isShared: core.isSharedWithOthers,
    // Asked again at each call, because what the user may do can change while the program runs.
    mayWrite: () => core.capabilities().can.createSop,
    compareReads: foldReads?.compareListing,
  });
  // The conflict-copies step does nothing but yield `false` where the user may not replace a tip.
  // The steps are functions, so that right is looked up when the step runs and not at wiring.
  const reconcileSweep = createReconcileSweep({
    rechecks: [
      () => storage.identity.recheck(),
      () => accounts.roles.recheck(),
      () => accounts.managedSettings.recheck(),
    ],
    steps: [
      async () => library.index.whenBuilt(() => {}),
      versions.settleLateSync,
      async () => core.capabilities().can.replaceTip && processes.nameConflictCopies(),
      eventLog.sweep,
      versions.drift.sweep,
    ],
    asWrite: gate.asWrite,
    log,
    clock,
  });
  gate.guardedHandle('engine-shadow-status', () => shadow?.status() ?? statusWithoutEngine());

  return {
    eventLog,
    reconcileSweep,
    onHistoryRead: foldReads?.historyRead,
  };
}
