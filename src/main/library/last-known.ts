// What earlier walks found. A file that has gone back to the cloud, or a version that was archived, is still known
// by it; only what was deleted here is not.

import type { IndexTables } from './index-tables.ts';

export function createLastKnown() {
  const pathOfId = new Map<string, string>();
  const lineageOfId = new Map<string, string>();
  const lineageAtPath = new Map<string, string>();

  return {
    pathOfId,
    lineageOfId,
    lineageAtPath,
    learn({ paths, lineages }: IndexTables): void {
      for (const [id, file] of paths) pathOfId.set(id, file);
      for (const [lineageId, { siblings }] of lineages) {
        for (const sibling of siblings) {
          lineageOfId.set(sibling.id, lineageId);
          lineageAtPath.set(sibling.path, lineageId);
        }
      }
    },
    forget(gone: string): void {
      for (const [id, file] of pathOfId) if (file === gone) pathOfId.delete(id);
    },
    /** `follow` gives each file's present place. */
    moved(follow: (file: string) => string): void {
      for (const [id, file] of pathOfId) pathOfId.set(id, follow(file));
      for (const [file, lineageId] of [...lineageAtPath]) {
        if (follow(file) === file) continue;
        lineageAtPath.delete(file);
        lineageAtPath.set(follow(file), lineageId);
      }
    },
  };
}
