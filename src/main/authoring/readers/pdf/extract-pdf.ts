// Reads a PDF into its paragraphs, with a marker at the place of each picture, and its pictures.
// Runs in the reader's process only. Once the file is open, nothing in it makes the reading fail.

import path from 'node:path';
import { fileURLToPath } from 'node:url';
import { getDocument, type PDFPageProxy } from 'pdfjs-dist/legacy/build/pdf.mjs';
import { createListReader, type ListReader } from '../../../../shared/list-items.ts';
import { mediaTypeOf } from '../../../pictures/picture-type.ts';
import {
  createElementList,
  type ElementList,
  IMPORT_PDF_MAX_IMAGE_PIXELS,
  type ImportResult,
} from '../import-records.ts';
import { createPhotoReader, nameOfPhoto, type Photo } from './page-photos.ts';
import { placeAmong, type Row, rowsOf, textOfRow, withPictures } from './page-rows.ts';
import { pageText } from './page-text.ts';
import { matrixOf } from './places.ts';
import { type PageTrace, type Reading, tracePage } from './read-trace.ts';
import { areMost } from './running-heads.ts';
import { wholeText } from './whole-text.ts';

/** A picture that is too large is left out with no more than this line in the library's log. */
const TOO_LARGE = 'Image exceeded maximum allowed size';
const LOGS_WARNINGS = 1;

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

/** More than any page is long. */
const BELOW = 20_000;

interface Page {
  rows: Row[];
  photos: Photo[];
  reading: Reading;
}

async function readPage(
  page: PDFPageProxy,
  lists: ListReader,
  readPhotos: ReturnType<typeof createPhotoReader>,
): Promise<Page> {
  const toPage = matrixOf(page.getViewport({ scale: 1 }).transform);
  const rows = rowsOf(await pageText(page, toPage).catch(() => []), lists);
  const photos = await readPhotos(page, toPage).catch(() => 'failed' as const);
  page.cleanup();
  if (photos === 'failed') return { rows, photos: [], reading: 'text' };
  return { rows, photos: photos ?? [], reading: photos ? 'whole' : 'full' };
}

/** Without the logos in headers and footers. */
function photosByPage(pages: readonly Page[]): Photo[][] {
  const all = pages.map(({ photos }) => photos);
  const counts = Map.groupBy(
    all.flatMap((photos) => [...new Set(photos.map(nameOfPhoto))]),
    (name) => name,
  );
  const isLogo = (photo: Photo) => photo.bytes && areMost(counts.get(nameOfPhoto(photo))?.length ?? 0, pages.length);
  return all.map((photos) => photos.filter((photo) => !isLogo(photo)));
}

/** The rows of a page, each with the photos that follow it. */
function inOrder(rows: readonly Row[], photos: readonly Photo[]): (Row | Photo)[] {
  const places = photos.map((photo) => placeAmong(rows, photo));
  const before = (place: number) => photos.filter((_, at) => places[at] === place);
  return [...before(0), ...rows.flatMap((row, at) => withPictures(row, before(at + 1)))];
}

/** Until it is disposed. The reader's process has nothing else to say there. */
function hearLog(hear: (line: string) => void): Disposable {
  const { warn } = console;
  console.warn = (line) => hear(String(line));
  return { [Symbol.dispose]: () => Object.assign(console, { warn }) };
}

/** Adds all of it to the list, and answers what an engine is told of it. */
function putTogether(pages: readonly Page[], list: ElementList): PageTrace[] {
  const photos = photosByPage(pages);
  const texts = wholeText(pages.map(({ rows }) => rows));
  for (const [at, { reading }] of pages.entries()) {
    const [above = [], own = []] = [photos[at - 1], photos[at]];
    // What stands over the first row of a page goes on below the last one of the page before.
    if (reading !== 'whole' || pages[at - 1]?.reading !== 'whole' || !texts[at - 1]?.length) continue;
    const first = own.filter((photo) => placeAmong(texts[at] ?? [], photo) === 0);
    above.push(...first.map((photo) => ({ ...photo, top: photo.top + BELOW, bottom: photo.bottom + BELOW })));
    photos[at] = own.filter((photo) => !first.includes(photo));
  }
  return pages.flatMap(({ reading }, at) => {
    const parts = inOrder(texts[at] ?? [], photos[at] ?? []);
    for (const part of parts) {
      if ('cells' in part) list.addText(textOfRow(part), part.isHeading);
      else if (part.bytes) list.addPicture(part.bytes, mediaTypeOf(part.bytes));
    }
    const told = parts.map((part) => ('cells' in part ? `${part.isHeading ? '## ' : ''}${textOfRow(part)}` : part.met));
    return tracePage(told, reading);
  });
}

export async function extractPdfWithImages(bytes: Uint8Array, wantsTrace = false): Promise<ImportResult> {
  const [list, room] = [createElementList('pdf'), createElementList('pdf')];
  using _log = hearLog((line) => line.includes(TOO_LARGE) && list.leaveUnshown());
  // The library empties the array that it is given.
  const loading = getDocument({ ...OPENING, data: new Uint8Array(bytes) });
  try {
    const document = await loading.promise;
    const readPhotos = createPhotoReader(room);
    const lists = createListReader();
    const read: Page[] = [];
    for (let number = 1; number <= document.numPages; number++) {
      const page = await document.getPage(number).catch(() => null);
      read.push(page ? await readPage(page, lists, readPhotos) : { rows: [], photos: [], reading: 'lost' });
    }
    const pages = putTogether(read, list);
    const { imagesSkipped, ...result } = list.result();
    return {
      ...result,
      imagesSkipped: imagesSkipped + room.skipped(),
      ...(wantsTrace && { trace: JSON.stringify({ pages }) }),
    };
  } finally {
    await loading.destroy().catch(() => {});
  }
}
