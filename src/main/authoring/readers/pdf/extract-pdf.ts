// Reads a PDF into one line of text for each page, with picture markers, and its pictures as PNG.
// Runs in the reader's process only. Once the file is open, nothing in it makes the reading fail.

import path from 'node:path';
import { fileURLToPath } from 'node:url';
import { getDocument, OPS, type PDFPageProxy } from 'pdfjs-dist/legacy/build/pdf.mjs';
import { listOf } from '../../../../shared/plain.ts';
import {
  createElementList,
  type ElementList,
  IMPORT_PDF_MAX_IMAGE_PIXELS,
  type ImportResult,
} from '../import-records.ts';
import { encodeImageToPng } from './encode-picture.ts';

const OBJ_TIMEOUT_MS = 8000;

const LIBRARY_FOLDER = path.dirname(fileURLToPath(import.meta.resolve('pdfjs-dist/package.json')));
const ownFolder = (name: string) => `${path.join(LIBRARY_FOLDER, name)}/`;

const OPENING = Object.freeze({
  useSystemFonts: false,
  disableFontFace: true,
  useWorkerFetch: false,
  maxImageSize: IMPORT_PDF_MAX_IMAGE_PIXELS,
  verbosity: 0,
  // Without the character maps, many Japanese and Chinese files lose their text.
  cMapUrl: ownFolder('cmaps'),
  standardFontDataUrl: ownFolder('standard_fonts'),
  wasmUrl: ownFolder('wasm'),
  iccUrl: ownFolder('iccs'),
});

/** By the name of the image object; null for one that gave no picture. */
type EncodedPictures = Map<string, Buffer | null>;

async function textOf(page: PDFPageProxy): Promise<string> {
  const { items } = await page.getTextContent();
  const text = items.map((item) => ('str' in item ? item.str : '')).join(' ');
  return text.replace(/\s+/g, ' ').trim();
}

function resolveImageObject(page: PDFPageProxy, name: string): Promise<unknown> {
  const byName = name.startsWith('g_') ? page.commonObjs : page.objs;
  const store = [page.objs, page.commonObjs].find((one) => one.has(name)) ?? byName;
  const { promise, resolve } = Promise.withResolvers<unknown>();
  const timer = setTimeout(resolve, OBJ_TIMEOUT_MS);
  store.get(name, resolve);
  return promise.finally(() => clearTimeout(timer));
}

/** `painted` is the name of an image object, or an inline picture itself. */
async function pngOf(page: PDFPageProxy, painted: unknown, encoded: EncodedPictures): Promise<Buffer | null> {
  if (typeof painted !== 'string') return encodeImageToPng(painted);
  if (!encoded.has(painted)) {
    encoded.set(painted, null);
    encoded.set(painted, await encodeImageToPng(await resolveImageObject(page, painted)));
  }
  return encoded.get(painted) ?? null;
}

async function addPictures(page: PDFPageProxy, list: ElementList, encoded: EncodedPictures): Promise<void> {
  const isFull = () => !list.hasRoomFor(1);
  if (isFull()) return list.skipped() > 0 ? undefined : list.skipPicture();
  const { fnArray, argsArray } = await page.getOperatorList();
  for (const [at, operation] of fnArray.entries()) {
    if (operation !== OPS.paintImageXObject && operation !== OPS.paintInlineImageXObject) continue;
    if (isFull()) {
      list.skipPicture();
      continue;
    }
    const png = await pngOf(page, listOf(argsArray[at])[0], encoded).catch(() => null);
    if (png) list.addPicture(png, 'image/png');
  }
}

export async function extractPdfWithImages(bytes: Uint8Array): Promise<ImportResult> {
  // The library empties the array that it is given.
  const loading = getDocument({ ...OPENING, data: new Uint8Array(bytes) });
  try {
    const document = await loading.promise;
    const list = createElementList('pdf');
    const encoded: EncodedPictures = new Map();
    for (let number = 1; number <= document.numPages; number++) {
      const page = await document.getPage(number).catch(() => null);
      if (!page) continue;
      list.addText(await textOf(page).catch(() => ''));
      await addPictures(page, list, encoded).catch(() => {});
      page.cleanup();
    }
    return list.result();
  } finally {
    await loading.destroy().catch(() => {});
  }
}
