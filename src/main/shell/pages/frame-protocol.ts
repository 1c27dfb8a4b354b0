// "ostrel://frame/<path>" gives a page the pictures that lie under the frame roots, and nothing else.

import path from 'node:path';
import type { Profile, SchemeGrant } from '../../../desktop/desktop.ts';
import { errorCode } from '../../../shared/errors.ts';
import type { LogLine } from '../../kit/log-file.ts';
import { confinedRealFileUnderRoots, isLexicallyUnderRoots, isOtherThanImageUnder } from '../../kit/path-confine.ts';

/** Pages read these pictures back: through a canvas, and as bytes when Undo has to keep one. */
export const FRAME_SCHEME: SchemeGrant = { name: 'ostrel', cors: true, fetchable: true };

// The web engine's own error numbers.
const NOT_FOUND = -6;
const FAILED = -2;

export interface FrameFolders {
  roots: readonly string[];
  /** What a relative path is relative to. */
  baseDir: string;
}

export type FrameAnswer = { path: string } | { error: number; blocked?: string; filePath?: string };

export function resolveFrameRequest(url: string, { roots, baseDir }: FrameFolders): FrameAnswer {
  try {
    const encoded = url.replace(/^ostrel:\/\/frame\//, '').replace(/[?#].*$/s, '');
    const filePath = path.resolve(baseDir, decodeURIComponent(encoded));
    const refused = (blocked: string) => ({ error: NOT_FOUND, blocked, filePath });

    if (!isLexicallyUnderRoots(filePath, roots)) return refused('out-of-root');
    const found = confinedRealFileUnderRoots(filePath, roots);
    if (!found.ok) return refused(found.reason);
    return isOtherThanImageUnder(found.safePath, roots) ? refused('not-an-image') : { path: found.safePath };
  } catch {
    return { error: FAILED };
  }
}

/** The end of a swap that a folder above the file is in, if any. */
export type SwapOver = (file: string) => Promise<unknown> | undefined;

/** A page holds on to a picture's path while the folder behind it is replaced by the next state of its SOP. */
export async function findFrame(url: string, folders: () => FrameFolders, swapOver: SwapOver): Promise<FrameAnswer> {
  const answer = resolveFrameRequest(url, folders());
  const swap = 'filePath' in answer && answer.filePath ? swapOver(answer.filePath) : undefined;
  return swap ? swap.then(() => resolveFrameRequest(url, folders())) : answer;
}

export interface FrameServing {
  /** Asked for at every request, so that they follow a change of library. */
  folders(): FrameFolders;
  swapOver: SwapOver;
  /** Answers a smaller copy of a picture that would be too much for a page. */
  fileToShow(file: string): Promise<string>;
  print: LogLine;
}

export function serveFrames(profile: Profile, { folders, swapOver, fileToShow, print }: FrameServing): void {
  profile.serveFiles(FRAME_SCHEME.name, async (url, purpose) => {
    const answer = await findFrame(url, folders, swapOver);
    if ('blocked' in answer) print(`[ostrel-protocol] blocked (${answer.blocked}): ${answer.filePath}`);
    // What a page reads, it saves again: an undone or a turned picture stays as large as it was.
    if ('error' in answer || purpose !== 'image') return answer;
    return fileToShow(answer.path).then(
      (path) => ({ path }),
      // A file that has just gone is looked for again.
      (error) => (errorCode(error) === 'EPICTURE' ? { error: FAILED } : answer),
    );
  });
}
