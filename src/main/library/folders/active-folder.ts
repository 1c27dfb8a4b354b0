// The folder where new SOPs and processes are placed. It lives in memory only, follows its folder
// through renames and moves, and falls back to the root when that folder is gone.

import path from 'node:path';
import type { FolderReply } from '../../../shared/requests/library.ts';
import { isLexicallyUnder } from '../../kit/path-confine.ts';
import type { FolderPlace } from './folder-names.ts';
import type { Folders } from './folders.ts';

export type ActiveFolder = ReturnType<typeof createActiveFolder>;

export function createActiveFolder(root: () => string, existing: Folders['existing']) {
  let active = '';

  async function current(): Promise<FolderPlace> {
    const asked = active;
    const place = await existing(asked);
    if (asked !== active) return current();
    if (place.ok) return { abs: place.abs, rel: place.rel };
    active = '';
    return { abs: path.resolve(root()), rel: '' };
  }

  return {
    current,
    async set(rel: unknown): Promise<FolderReply<{ activeFolder: string }>> {
      const place = await existing(rel);
      if (!place.ok) return place;
      active = place.rel;
      return { ok: true, activeFolder: active };
    },
    moved(from: string, to: string): void {
      const abs = path.resolve(root(), active);
      if (!isLexicallyUnder(abs, from)) return;
      active = path.relative(root(), path.join(to, path.relative(from, abs))).replaceAll(path.sep, '/');
    },
    reset(): void {
      active = '';
    },
  };
}
