// The folder of screenshots, which only their owner can enter. All the files of one screenshot (preview, covers)
// begin with its name, and live exactly as long as a session names it or a grab is working on it.

import { chmodSync, mkdirSync, readdirSync, rmSync } from 'node:fs';
import path from 'node:path';
import type { Clock } from '../../../shared/clock.ts';
import type { SessionStore } from './session-store.ts';

export const CAPTURES_DIRNAME = 'captures';
const STEM = /^ostrel_capture_[^._]+/;

export type PictureFolder = ReturnType<typeof createPictureFolder>;

export interface ShotFiles {
  image: string;
  preview: string;
  /** The whole display, while the user picks on it. */
  backdrop: string;
}

const stemOf = (file: string) => STEM.exec(path.basename(file))?.[0];

export function createPictureFolder(dir: string, store: Pick<SessionStore, 'keptFrames'>, clock: Clock) {
  const claimed = new Set<string>();
  let lastStamp = 0;

  function remove(isUnwanted: (stem: string) => boolean): number {
    let removed = 0;
    try {
      for (const name of readdirSync(dir)) {
        const stem = stemOf(name);
        if (stem === undefined || !isUnwanted(stem)) continue;
        rmSync(path.join(dir, name), { force: true });
        removed++;
      }
    } catch {
      // No folder yet, or a file is in use: the next sweep finds what is left.
    }
    return removed;
  }

  return {
    /** Hands out the names for a new screenshot. Its files go again unless `take` answers that a session has it. */
    async withNewShot<Kept>(take: (files: ShotFiles) => Promise<Kept | null>): Promise<Kept | null> {
      mkdirSync(dir, { recursive: true, mode: 0o700 });
      chmodSync(dir, 0o700);
      lastStamp = Math.max(clock.now(), lastStamp + 1);
      const stem = `ostrel_capture_${lastStamp}`;
      let kept: Kept | null = null;
      claimed.add(stem);
      try {
        const named = (ending: string) => path.join(dir, stem + ending);
        kept = await take({ image: named('.png'), preview: named('_preview.jpg'), backdrop: named('_backdrop.jpg') });
        return kept;
      } finally {
        claimed.delete(stem);
        if (kept === null) remove((found) => found === stem);
      }
    },

    /** Answers how many files went. A path in a session's file decides only what stays, never what is deleted. */
    sweep(): number {
      const frames = store.keptFrames();
      if (frames === null) return 0;
      const named = frames.flatMap((frame) => [frame.image_path, frame.blurred_image_path, frame.brush_image_path]);
      const kept = new Set([...claimed, ...named.map((file) => stemOf(file ?? ''))]);
      return remove((stem) => !kept.has(stem));
    },
  };
}
