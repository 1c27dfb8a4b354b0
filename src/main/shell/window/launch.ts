// Decides which window the program opens with: the main window, or on macOS first the setup window
// while a permission that capturing needs is missing.

import type { Desktop } from '../../../desktop/desktop.ts';
import { isSetupComplete, writeSetupComplete } from '../first-run/setup-flag.ts';
import type { SetupWindow } from '../first-run/setup-window.ts';
import type { Run } from '../run.ts';

export interface LaunchDeps {
  desktop: Pick<Desktop, 'life' | 'system'>;
  run: Run;
  setupWindow: Pick<SetupWindow, 'open'>;
  startApp(): void;
}

/**
 * Outside macOS both count as granted without asking the system. Both are worked out before the
 * log line, so it shows the state of each even when the first is missing.
 */
function allPermissionsGranted({ desktop: { system }, run: { platform, log } }: LaunchDeps): boolean {
  const screenRecording = platform !== 'darwin' || system.screenRecording() === 'granted';
  const accessibility = platform !== 'darwin' || system.accessibilityTrusted(false);
  log(
    `[perms] launch gate: screenRecording=${screenRecording} accessibility=${accessibility} (appleEvents not gating)`,
  );
  return screenRecording && accessibility;
}

/**
 * Calls either setupWindow.open or startApp, never both.
 */
export function openFirstWindow(deps: LaunchDeps): void {
  const { desktop, run, setupWindow, startApp } = deps;
  const { packaged } = desktop.life;
  const userData = desktop.life.folder('userData');
  run.log(`[launch] packaged=${packaged} dev=${!packaged} win=${run.platform === 'win32'}`);

  const setupDone = isSetupComplete(userData);
  const granted = allPermissionsGranted(deps);
  run.log(`[launch] setupDone=${setupDone} allGranted=${granted}`);

  // The missing permission alone leads to setup; setupDone changes only the log text here. A run
  // that is not packaged goes on to startApp without the permission and without writing the flag.
  if (!granted && packaged) {
    run.log(
      `[launch] ${setupDone ? 'setup done but a permission is missing' : 'first run / permissions missing'} → setup window`,
    );
    setupWindow.open();
    return;
  }
  if (granted && setupDone) run.log('[launch] setup done + permissions ok → startApp()');
  // The flag is written before startApp, so that the next launch can find setup done, and only
  // when everything is granted.
  if (granted && !setupDone) {
    run.log('[launch] implicit completion (perms granted, flag absent — likely post-Quit&Reopen) → startApp()');
    writeSetupComplete(userData, 'launch: implicit completion', run);
  }
  startApp();
}
