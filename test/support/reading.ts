// A screenshot with a name on it, the real text reader, and a made one.

import path from 'node:path';
import sharp from 'sharp';
import { onTestFinished } from 'vitest';
import { createHelpers } from '../../src/desktop/helpers/helpers.ts';
import { createOcr, type OcrDeps } from '../../src/main/text-reading/reader.ts';
import { systemClock } from '../../src/shared/clock.ts';
import type { TextLine } from '../../src/shared/reading.ts';
import type { Rect } from '../../src/shared/rects.ts';
import { tempFolder } from './temp-folder.ts';

export const ORDER_SCREEN = path.join(import.meta.dirname, '..', 'fixtures', 'order-screen.png');
export const SUPPLIER = 'Northgate Packaging';
/** Around the name, on a picture of 480 × 270. */
export const SUPPLIER_BOX: Rect = [174, 92, 180, 26];

/** The same screen, moved right and down. */
export function orderScreen(by = 0): Promise<Buffer> {
  const kept = sharp(ORDER_SCREEN).extract({ left: 0, top: 0, width: 480 - by, height: 270 - by });
  return kept.extend({ left: by, top: by, background: '#fafafa' }).png().toBuffer();
}

export function startReader(given: Partial<OcrDeps> = {}) {
  const reader = createOcr({
    helpers: createHelpers(),
    modelFolder: async () => null,
    clock: systemClock,
    log() {},
    platform: 'linux',
    programFolders: [],
    threads: 2,
    ...given,
  });
  onTestFinished(reader.close);
  return reader;
}

/** All that the real reader finds on each picture, without spaces. */
export async function textOn(pictures: Uint8Array[]): Promise<string[]> {
  const folder = tempFolder(Object.fromEntries(pictures.entries()));
  const readings = await startReader().read(pictures.map((_, at) => path.join(folder, String(at))));
  return readings.map(({ lines, error }) => error ?? lines.map(({ text }) => text.replaceAll(' ', '')).join('|'));
}

/** Each character is ten pixels wide, and the line twenty high. */
export function lineAt(text: string, x = 0, y = 0): TextLine {
  const words = [...text.matchAll(/\S+/g)].map(({ 0: word, index: at }) => {
    const box: Rect = [x + at * 10, y, word.length * 10, 20];
    return { text: word, at, box };
  });
  return { text, box: [x, y, text.length * 10, 20], words };
}
