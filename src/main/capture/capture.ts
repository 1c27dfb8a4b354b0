// The room of the capture session: its file and pictures, the taking of screenshots, and the SOPs built from them.

import path from 'node:path';
import type { Desktop, DeskWindow } from '../../desktop/desktop.ts';
import type { Clock } from '../../shared/clock.ts';
import { errorMessage } from '../../shared/errors.ts';
import type { Preferences } from '../../shared/preferences.ts';
import type { Documents } from '../documents/documents.ts';
import type { GuardedHandle, SendEvent } from '../gate/handle.ts';
import type { LogLine } from '../kit/log-file.ts';
import type { VisionProcessor } from '../vision/processor.ts';
import { createFragments } from './builds/fragments.ts';
import { createNewSops, registerBuildRequests } from './builds/new-sop.ts';
import type { SendGate } from './builds/send-gate.ts';
import { CAPTURES_DIRNAME, createPictureFolder } from './session/picture-folder.ts';
import { registerSessionRequests } from './session/session-requests.ts';
import type { SessionStore } from './session/session-store.ts';
import { createSessions } from './session/sessions.ts';
import { createTaking } from './taking/taking.ts';

export interface CaptureDeps {
  desktop: Desktop;
  /** For the builds, which write to the library. */
  guardedHandle: GuardedHandle;
  /** For the session's requests, which need not wait for the library. */
  handleAtOnce: GuardedHandle;
  send: SendEvent;
  mainWindow(): DeskWindow | null;
  documents: Pick<Documents, 'writeNew' | 'makeNewWorkingDir'>;
  vision: VisionProcessor;
  store: SessionStore;
  /** The privacy blur's, which keeps its blurs in the same store. */
  gate: SendGate;
  preferences(): Preferences;
  userDataDir: string;
  clock: Clock;
  log: LogLine;
}

export type Capture = ReturnType<typeof createCapture>;

export function createCapture(deps: CaptureDeps) {
  const { desktop, documents, vision, store, gate, preferences, userDataDir, clock, log } = deps;

  // The session.
  const folder = createPictureFolder(path.join(userDataDir, CAPTURES_DIRNAME), store, clock);
  const sessions = createSessions({ ...deps, folder });
  registerSessionRequests(deps.handleAtOnce, { store, sessions, clock, log });

  const shortcuts = createTaking({ ...deps, folder, sessions });

  // Building.
  const submitSetting = () => ({
    fullscreenAutoCrop: preferences().fullscreenAutoCrop,
    primaryDisplay: desktop.screens.primary().bounds,
    log,
  });
  const fragments = createFragments({
    store,
    gate,
    vision,
    submitSetting,
    makeNewWorkingDir: documents.makeNewWorkingDir,
  });
  const newSops = createNewSops({ gate, sessions, writeNew: documents.writeNew, log });
  registerBuildRequests(deps.guardedHandle, fragments, newSops);

  return {
    /** Clears away what a killed run has left. The keys are taken once the first screen stands. */
    start(): void {
      try {
        store.recover();
        folder.sweep();
      } catch (error) {
        log(`[capture] could not tidy up: ${errorMessage(error)}`);
      }
      deps.mainWindow()?.on('readyToShow', () => void shortcuts.registerShortcuts());
    },
    releaseShortcuts: shortcuts.unregisterShortcuts,
    replaceShortcuts: shortcuts.replaceShortcuts,
    isSessionActive: () => store.read().active,
    // For the rooms that build from other material, too.
    ...fragments,
    ...newSops,
  };
}
