// The name of a library's hidden folder, and the test that keeps its secrets from leaving the computer.

import { realpathSync } from 'node:fs';
import path from 'node:path';

export const INTERNAL_PARENT = '.ostrel_library';
export const PROOF_SUBDIR = 'proof';

// Windows ignores case, trailing dots and spaces, and a stream name after a colon.
const asWindowsReads = (segment: string) => (segment.toLowerCase().split(':')[0] ?? '').replace(/[. ]+$/, '');

function namesProofStore(file: string): boolean {
  const segments = file.split(/[\\/]+/).map(asWindowsReads);
  return segments.some((segment, index) => segment === INTERNAL_PARENT && segments[index + 1] === PROOF_SUBDIR);
}

/** The real path of the nearest level that exists, with the rest appended. */
function nearestRealPath(file: string): string {
  try {
    return realpathSync.native(file);
  } catch {
    const parent = path.dirname(file);
    return parent === file ? file : path.join(nearestRealPath(parent), path.basename(file));
  }
}

/** Whether the path lies in the folder-proof store of any library, by its words or through a link. */
export function isInProofStore(file: string): boolean {
  if (file === '') return false;
  const absolute = path.resolve(file);
  return namesProofStore(absolute) || namesProofStore(nearestRealPath(absolute));
}
