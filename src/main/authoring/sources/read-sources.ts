// Reads the sources of content that a page sends with a build.

import type { ContentSource } from '../../../shared/content-sources.ts';
import { fieldsOf, isRecord, listOf, textOr } from '../../../shared/plain.ts';
import { readSequence, readUploadedFiles } from '../../capture/builds/read-material.ts';
import { readAnchor } from '../assembly/anchors.ts';

const BEFORE_FRAMES = Object.freeze({ most: 2000, longestKey: 4096 });

/** The keys of the captured frames that follow the source in the user's order. */
export function beforeFramesOf(source: unknown): string[] {
  const keys = listOf(fieldsOf(source).beforeFrames).slice(0, BEFORE_FRAMES.most);
  return keys.map((key) => textOr(key)).filter((key) => key !== '' && key.length <= BEFORE_FRAMES.longestKey);
}

/** A frame without an entry goes to the end. */
export function readFrameAnchors(value: unknown): Record<string, number> | undefined {
  if (!isRecord(value)) return undefined;
  const entries = Object.entries(value).flatMap(([key, given]) => {
    const anchor = readAnchor(given);
    return anchor === null ? [] : [[key, anchor] as const];
  });
  return Object.fromEntries(entries);
}

/** Null for a kind that is not known. */
export function readSource(value: unknown): ContentSource | null {
  const { kind, files, ordered, text, sequence, targetId, frameAnchors } = fieldsOf(value);
  const beforeFrames = beforeFramesOf(value);
  switch (kind) {
    case 'capture':
      return { kind, frameAnchors: readFrameAnchors(frameAnchors) };
    case 'images':
      return { kind, files: readUploadedFiles(files), ordered: ordered === true, beforeFrames };
    case 'files':
      return { kind, files: readUploadedFiles(files), beforeFrames };
    case 'text':
      return { kind, text: textOr(text), beforeFrames };
    case 'manual':
      return { kind, sequence: readSequence(sequence) };
    case 'reprocess':
      return { kind, targetId: textOr(targetId) };
    default:
      return null;
  }
}

export const usesSession = (source: ContentSource | null): boolean =>
  source?.kind === 'capture' || (source?.kind === 'manual' && !!source.sequence?.some(({ kind }) => kind === 'frame'));
