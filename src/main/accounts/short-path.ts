// A folder as it is shown to its user.

import os from 'node:os';
import path from 'node:path';

/** With "~" in place of the home folder. */
export function shortPath(folder: string, home = os.homedir()): string {
  return folder === home || folder.startsWith(home + path.sep) ? `~${folder.slice(home.length)}` : folder;
}

/** What a library is called after its folder. The top of a drive has no name of its own. */
export function folderNameOf(root: string): string {
  const drive = /^([a-z]):[\\/]*$/i.exec(root)?.[1];
  return drive ? `Drive ${drive.toUpperCase()}` : path.basename(root).trim() || 'Library';
}
