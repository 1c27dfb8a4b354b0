// What the readers of PDF and Word files give, and how many pictures one file may yield.

import { markerFor } from '../../../shared/picture-markers.ts';
import { guardHashes } from '../../../shared/source-text.ts';

export type ImportKind = 'pdf' | 'docx';

export interface ImportedImage {
  type: 'image';
  /** Counts the kept pictures of one file from 1. A picture that is placed twice is two images. */
  index: number;
  contentType: string;
  size: number;
  imageBytes: Uint8Array;
}

export type ImportElement = { type: 'text'; content: string; heading?: true } | ImportedImage;

export interface ImportResult {
  /** With a marker wherever a kept picture stood. */
  text: string;
  images: ImportedImage[];
  /** For want of room. */
  imagesSkipped: number;
  /** Because they are too large, or of a kind that no browser shows. */
  imagesUnshown: number;
  /** Of a PDF, where it was asked for: what the reader met on each page, as JSON text. */
  trace?: string;
}

/** What is read of a file without its pictures. */
export type PlainFile = Pick<ImportResult, 'text' | 'imagesUnshown'>;

const MIB = 2 ** 20;

export const IMPORT_IMAGE_CAPS = Object.freeze({
  pdf: Object.freeze({ maxImages: 80, maxImageBytes: 16 * MIB, maxTotalBytes: 96 * MIB }),
  docx: Object.freeze({ maxImages: 500, maxImageBytes: 64 * MIB, maxTotalBytes: 256 * MIB }),
});

export const IMPORT_PDF_MAX_IMAGE_PIXELS = 40_000_000;

/** The name of the failure with which a reader meets an encrypted file. */
export const PASSWORD_FAILURE = 'PasswordException';

function buildEnrichedText(elements: readonly ImportElement[]): string {
  function lineOf(element: ImportElement): string {
    if (element.type === 'image') return `\n${markerFor(element.index)}\n`;
    return element.heading ? `## ${element.content}` : guardHashes(element.content);
  }
  return elements.map(lineOf).join('\n');
}

export type ElementList = ReturnType<typeof createElementList>;

/** Gathers one file's texts and pictures in order, and counts those that it has to leave out. */
export function createElementList(kind: ImportKind) {
  const caps = IMPORT_IMAGE_CAPS[kind];
  const elements: ImportElement[] = [];
  const images: ImportedImage[] = [];
  let bytes = 0;
  let skipped = 0;
  let unshown = 0;

  const hasRoomFor = (size: number) =>
    images.length < caps.maxImages && size <= caps.maxImageBytes && bytes + size <= caps.maxTotalBytes;

  return {
    hasRoomFor,
    skipped: () => skipped,
    skipPicture: () => void skipped++,
    leaveUnshown: () => void unshown++,
    addText(content: string, heading = false): void {
      if (content !== '') elements.push({ type: 'text', content, ...(heading && { heading }) });
    },
    addPicture(imageBytes: Uint8Array, contentType: string): void {
      const size = imageBytes.length;
      if (!hasRoomFor(size)) {
        skipped++;
        return;
      }
      const image: ImportedImage = { type: 'image', index: images.length + 1, contentType, size, imageBytes };
      bytes += size;
      images.push(image);
      elements.push(image);
    },
    result: (): ImportResult => ({
      text: buildEnrichedText(elements),
      images,
      imagesSkipped: skipped,
      imagesUnshown: unshown,
    }),
  };
}

export const IMPORT_LIMITS = Object.freeze({
  timeoutMs: 120_000,
  maxOldGenerationSizeMb: 1536,
  maxYoungGenerationSizeMb: 128,
  maxProcessMb: 2048,
});

export type ImportLimits = Record<keyof typeof IMPORT_LIMITS, number>;

export interface ReaderJob {
  kind: ImportKind;
  bytes: Uint8Array;
  limits: ImportLimits;
  wantsTrace: boolean;
}

/** The pictures come one by one, so that no single message holds up the main process; then one outcome. */
export type ReaderMessage =
  | { type: 'picture'; image: ImportedImage }
  | ({ type: 'read' } & Omit<ImportResult, 'images'>)
  | { type: 'failed'; error: string; name: string }
  | { type: 'crashed'; error: string }
  | { type: 'out-of-memory' | 'stopped' };
