// Holds off adding a library to an organisation while two computers are still settling whose id it carries.

import { readIdentity, sameLibraryId } from './identity-file.ts';
import { mintedHere } from './known-roots.ts';
import { findDuplicateLibraries } from './location-flags.ts';

export function createAddSettle({ stateDir }: { stateDir: string }) {
  return {
    async contested(root: string, id: string): Promise<boolean> {
      const onDisk = await readIdentity(root);
      if (onDisk.id && !sameLibraryId(onDisk.id, id)) return true;
      if (!(await mintedHere(stateDir, root, id))) return false;
      return (await findDuplicateLibraries({ root, id })).some(({ kind }) => kind === 'conflicting-identity');
    },
  };
}
