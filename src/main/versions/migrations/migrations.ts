// The three conversions that bring a library of an earlier release up to date. Each runs at the start until it has
// once run to its end; its marker and its backup lie in the user-data folder.

import path from 'node:path';
import type { LogLine } from '../../kit/log-file.ts';
import type { Store } from '../store.ts';
import { migrateLibraryToPackages } from './loose-documents.ts';
import { migrateLibraryAssignIds, migrateLibraryAssignLineage } from './missing-ids.ts';

interface Deps {
  store(): Store;
  userDataDir: string;
  appRoot: string;
  frameRoots(): readonly string[];
  log: LogLine;
}

export function createMigrations({ store, userDataDir, appRoot, frameRoots, log }: Deps) {
  const job = (tag: string, backup: string, marker: string) => ({
    store: store(),
    backupDir: path.join(userDataDir, backup),
    markerFile: path.join(userDataDir, marker),
    log: (line: string) => log(`[${tag}] ${line}`),
  });
  return {
    toPackages: () =>
      migrateLibraryToPackages({
        ...job('pkg-migration', 'library-backup-pre-ostrel', 'ostrel_pkg_migration_done'),
        appRoot,
        allowedRoots: frameRoots(),
        imagesOnly: [userDataDir],
      }),
    assignIds: () =>
      migrateLibraryAssignIds(job('id-migration', '.library-backup-pre-stable-ids', 'ostrel_stable_id_migration_done')),
    assignLineage: () =>
      migrateLibraryAssignLineage(
        job('lineage-migration', '.library-backup-pre-lineage-ids', 'ostrel_lineage_id_migration_done'),
      ),
  };
}
