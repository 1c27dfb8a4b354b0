// All files of one upload share one cap on pictures and one numbering of their markers.

import type { StoredManifest } from '../../../shared/manifest.ts';
import { markerNumbersIn, shiftMarkers } from '../../../shared/picture-markers.ts';
import { listOf } from '../../../shared/plain.ts';
import { IMPORT_IMAGE_CAPS, type ImportedImage, type ImportResult } from './import-records.ts';
import { SKIPPED_WARNING, UNSHOWN_WARNING } from './import-warnings.ts';

type Illustrated = Pick<ImportResult, 'text' | 'images'>;

const IMPORT_UPLOAD_CAPS: { maxImages: number; maxTotalBytes: number } = IMPORT_IMAGE_CAPS.docx;

/** No reader writes a higher number: such a marker is the document's own text. */
const MAX_READER_INDEX = Math.max(IMPORT_IMAGE_CAPS.docx.maxImages, IMPORT_IMAGE_CAPS.pdf.maxImages);

function offsetScreenshotIndices(text: string, images: ImportedImage[], offset: number): Illustrated {
  if (offset === 0) return { text, images };
  return { text: shiftMarkers(text, offset), images: images.map((one) => ({ ...one, index: one.index + offset })) };
}

export function createUploadBudget(caps = IMPORT_UPLOAD_CAPS) {
  const used = { count: 0, bytes: 0, skipped: 0, unshown: 0, nextOffset: 0 };

  function admit({ imageBytes }: ImportedImage): boolean {
    const fits = used.count < caps.maxImages && used.bytes + imageBytes.length <= caps.maxTotalBytes;
    used[fits ? 'count' : 'skipped']++;
    if (fits) used.bytes += imageBytes.length;
    return fits;
  }

  /** The numbers of pictures that were left out stay taken, so that their markers find no other file's picture. */
  function place({ text, images, imagesSkipped, imagesUnshown }: ImportResult): Illustrated {
    used.skipped += imagesSkipped;
    used.unshown += imagesUnshown;
    const placed = offsetScreenshotIndices(text, images.filter(admit), used.nextOffset);
    const numbers = new Set(markerNumbersIn(text).filter((number) => number <= MAX_READER_INDEX));
    used.nextOffset += Math.max(0, ...numbers, ...images.map(({ index }) => index));
    return placed;
  }

  function noteSkipped(document: StoredManifest): void {
    const warnings = [used.skipped > 0 && SKIPPED_WARNING, used.unshown > 0 && UNSHOWN_WARNING].filter(Boolean);
    if (warnings.length > 0) document.warnings = [...listOf(document.warnings), ...warnings];
  }

  return { place, noteSkipped };
}
