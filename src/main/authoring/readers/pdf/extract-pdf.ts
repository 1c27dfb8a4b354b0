// Reads a PDF into one line of text for each page, with picture markers, and its pictures as PNG.
// Runs in the reader's process only. Once the file is open, nothing in it makes the reading fail.

import path from 'node:path';
import { fileURLToPath } from 'node:url';
import { getDocument, OPS, type PDFPageProxy } from 'pdfjs-dist/legacy/build/pdf.mjs';
import { fieldsOf, finiteOrNull, listOf } from '../../../../shared/plain.ts';
import {
  createElementList,
  type ElementList,
  IMPORT_PDF_MAX_IMAGE_PIXELS,
  type ImportResult,
} from '../import-records.ts';
import { encodeImageToPng } from './encode-picture.ts';
import { pageTexts } from './page-text.ts';
import { describePicture, type PageTrace, type PictureTrace } from './read-trace.ts';

const OBJ_TIMEOUT_MS = 8000;
/** A picture that is too large is left out with no more than this line in the library's log. */
const TOO_LARGE = 'Image exceeded maximum allowed size';
const LOGS_WARNINGS = 1;
/** Some scanners store a page as a stencil for its ink. Smaller ones are letters, ticks and lines. */
const SMALLEST_STENCIL = 400;

const LIBRARY_FOLDER = path.dirname(fileURLToPath(import.meta.resolve('pdfjs-dist/package.json')));
const ownFolder = (name: string) => `${path.join(LIBRARY_FOLDER, name)}/`;

const OPENING = Object.freeze({
  useSystemFonts: false,
  disableFontFace: true,
  useWorkerFetch: false,
  maxImageSize: IMPORT_PDF_MAX_IMAGE_PIXELS,
  verbosity: LOGS_WARNINGS,
  // Without the character maps, many Japanese and Chinese files lose their text.
  cMapUrl: ownFolder('cmaps'),
  standardFontDataUrl: ownFolder('standard_fonts'),
  wasmUrl: ownFolder('wasm'),
  iccUrl: ownFolder('iccs'),
});

/** By the name of the image object; null for one that gave no picture. */
type EncodedPictures = Map<string, Buffer | null>;

async function textOf(page: PDFPageProxy, trace: PageTrace): Promise<string> {
  trace.t = await pageTexts(page);
  return trace.t.join(' ').replace(/\s+/g, ' ').trim();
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
async function pngOf(
  page: PDFPageProxy,
  painted: unknown,
  encoded: EncodedPictures,
  trace: PictureTrace,
): Promise<Buffer | null> {
  function encode(picture: unknown): Promise<Buffer | null> {
    trace.m = describePicture(picture);
    trace.e = {};
    return encodeImageToPng(picture, trace.e);
  }
  trace.p = 1;
  if (typeof painted !== 'string') return encode(painted);
  if (encoded.has(painted)) trace.c = 1;
  else {
    encoded.set(painted, null);
    encoded.set(painted, await encode(await resolveImageObject(page, painted)));
  }
  return encoded.get(painted) ?? null;
}

/** The name of the picture that an operation paints, or an inline picture itself; null when it paints none. */
function paintedBy(operation: number | undefined, painted: unknown): unknown {
  if (operation === OPS.paintImageXObject || operation === OPS.paintInlineImageXObject) return painted;
  if (operation !== OPS.paintImageMaskXObject) return null;
  const { data, width, height } = fieldsOf(painted);
  const side = Math.min(finiteOrNull(width) ?? 0, finiteOrNull(height) ?? 0);
  return side >= SMALLEST_STENCIL && typeof data === 'string' ? data : null;
}

async function addPictures(
  page: PDFPageProxy,
  list: ElementList,
  encoded: EncodedPictures,
  trace: PageTrace,
): Promise<void> {
  const isFull = () => !list.hasRoomFor(1);
  if (isFull()) return list.skipped() > 0 ? undefined : list.skipPicture();
  trace.o = 'failed';
  const { fnArray, argsArray } = await page.getOperatorList();
  trace.o = [];
  for (const [at, operation] of fnArray.entries()) {
    const painted = paintedBy(operation, listOf(argsArray[at])[0]);
    if (painted === null) continue;
    const met: PictureTrace = typeof painted === 'string' ? { x: 0, n: painted } : { x: 1 };
    trace.o.push(met);
    if (isFull()) {
      list.skipPicture();
      continue;
    }
    const png = await pngOf(page, painted, encoded, met).catch(() => null);
    if (png) list.addPicture(png, 'image/png');
  }
}

/** Until it is disposed. The reader's process has nothing else to say there. */
function hearLog(hear: (line: string) => void): Disposable {
  const { warn } = console;
  console.warn = (line) => hear(String(line));
  return { [Symbol.dispose]: () => Object.assign(console, { warn }) };
}

export async function extractPdfWithImages(bytes: Uint8Array, wantsTrace = false): Promise<ImportResult> {
  const list = createElementList('pdf');
  using _log = hearLog((line) => line.includes(TOO_LARGE) && list.leaveUnshown());
  // The library empties the array that it is given.
  const loading = getDocument({ ...OPENING, data: new Uint8Array(bytes) });
  try {
    const document = await loading.promise;
    const encoded: EncodedPictures = new Map();
    const pages: PageTrace[] = [];
    for (let number = 1; number <= document.numPages; number++) {
      const page = await document.getPage(number).catch(() => null);
      const trace: PageTrace = page ? { t: null } : { g: false };
      if (wantsTrace) pages.push(trace);
      if (!page) continue;
      list.addText(await textOf(page, trace).catch(() => ''));
      await addPictures(page, list, encoded, trace).catch(() => {});
      page.cleanup();
    }
    return { ...list.result(), ...(wantsTrace && { trace: JSON.stringify({ pages }) }) };
  } finally {
    await loading.destroy().catch(() => {});
  }
}
