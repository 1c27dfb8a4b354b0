import { mkdirSync } from 'node:fs';
import path from 'node:path';
import { resolveUnderRoot } from '../../src/main/library/folders/folder-names.ts';
import { createPreferencesStore } from '../../src/main/shell/settings/preferences-file.ts';
import { createShell, type ShellDeps } from '../../src/main/shell/shell.ts';
import { fakeRun } from './fake-run.ts';
import { gateRig } from './gate-rig.ts';

/** The real shell behind the real gate, on a fake desktop. Nothing is launched yet. */
export function shellRig({ platform = 'linux', ...given }: Partial<ShellDeps> & { platform?: NodeJS.Platform } = {}) {
  const rig = gateRig();
  const { desktop, gate, home, seen, from } = rig;
  const run = fakeRun({ platform });
  const userData = desktop.life.folder('userData');
  const root = path.join(home, 'library');
  const prefsFile = path.join(userData, 'prefs.json');
  mkdirSync(userData);

  const shell = createShell({
    desktop,
    run,
    gate,
    resolveUnderRoot,
    preferences: createPreferencesStore(prefsFile),
    libraryRoot: () => root,
    frameRoots: () => [root],
    swapOver: () => undefined,
    fileToShow: async (file: string) => file,
    idOfPackage: async (file) => `id of ${path.basename(file)}`,
    managedView: () => ({ orgId: null, orgName: null, fields: {} }),
    serviceAddress: () => 'http://127.0.0.1:27431',
    sanitizeImage: async (bytes) => bytes,
    replaceShortcuts: async () => ({ ok: true }),
    ...given,
  });

  /** Launches, unless a main window is there, and answers the newest window with its page's side of the bridge. */
  function launched() {
    if (!shell.mainWindow()) shell.launch();
    const window = seen.windows.at(-1);
    if (!window) throw new Error('no window was opened');
    return { window, ...from(window.page) };
  }

  return { ...rig, run, shell, launched, userData, root, prefsFile };
}
