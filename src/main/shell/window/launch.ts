// Decides which window the program opens with: the main window, or on macOS first the setup window
// while a permission that capturing needs is missing.

import { existsSync } from 'node:fs';
import path from 'node:path';
import type { Desktop } from '../../../desktop/desktop.ts';
import { errorMessage } from '../../../shared/errors.ts';
import { writeFileSafelySync } from '../../kit/write-file.ts';
import type { Run } from '../run.ts';

const flagFile = (userData: string) => path.join(userData, 'setup_complete');

export interface SetupWindow {
  open(): void;
  isOpen(): boolean;
}

export interface LaunchDeps {
  desktop: Pick<Desktop, 'life' | 'system'>;
  run: Run;
  /** Without one nobody could be asked for a permission, so none holds the start up. */
  setupWindow?: SetupWindow;
  startApp(): void;
}

/** Never fails: without the flag, the next start merely decides again. */
function writeSetupComplete(userData: string, reason: string, { clock, log }: Run): void {
  try {
    writeFileSafelySync(flagFile(userData), new Date(clock.now()).toISOString());
    log(`[setup] setup_complete WRITTEN (${reason})`);
  } catch (error) {
    log(`[setup] FAILED writing setup_complete (${reason}): ${errorMessage(error)}`);
  }
}

function allPermissionsGranted({ desktop: { system }, run: { platform, log } }: LaunchDeps): boolean {
  const screenRecording = platform !== 'darwin' || system.screenRecording() === 'granted';
  const accessibility = platform !== 'darwin' || system.accessibilityTrusted(false);
  log(
    `[perms] launch gate: screenRecording=${screenRecording} accessibility=${accessibility} (appleEvents not gating)`,
  );
  return screenRecording && accessibility;
}

export function openFirstWindow(deps: LaunchDeps): void {
  const { desktop, run, setupWindow, startApp } = deps;
  const { packaged } = desktop.life;
  const userData = desktop.life.folder('userData');
  run.log(`[launch] packaged=${packaged} dev=${!packaged} win=${run.platform === 'win32'}`);

  const setupDone = existsSync(flagFile(userData));
  const granted = allPermissionsGranted(deps);
  run.log(`[launch] setupDone=${setupDone} allGranted=${granted}`);

  if (!granted && packaged && setupWindow) {
    run.log(
      `[launch] ${setupDone ? 'setup done but a permission is missing' : 'first run / permissions missing'} → setup window`,
    );
    setupWindow.open();
    return;
  }
  if (granted && setupDone) run.log('[launch] setup done + permissions ok → startApp()');
  if (granted && !setupDone) {
    run.log('[launch] implicit completion (perms granted, flag absent — likely post-Quit&Reopen) → startApp()');
    writeSetupComplete(userData, 'launch: implicit completion', run);
  }
  startApp();
}
