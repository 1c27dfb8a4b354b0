// What the start and the watcher ask of the room of versions.

import { createMigrations } from '../versions/migrations/migrations.ts';
import type { Core } from './core.ts';

export function wireVersions({ versions, storage, folders, run }: Core) {
  return {
    versions: { finishLeftPlans: versions.finishLeftPlans, libraryChanged: versions.drift.libraryChanged },
    migrations: createMigrations({
      store: versions.store,
      userDataDir: folders.userData,
      appRoot: folders.resources,
      frameRoots: storage.frameRoots,
      log: run.log,
    }),
  };
}
