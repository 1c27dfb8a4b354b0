// A second look at a drawn box in which the reading of the whole screen found nothing.

import { randomUUID } from 'node:crypto';
import { rm } from 'node:fs/promises';
import { type TextLine, wordsOf } from '../../../shared/reading.ts';
import { type Rect, type Size, shareInside } from '../../../shared/rects.ts';
import { loadSharp } from '../../pictures/load-sharp.ts';
import { textOfWords } from '../../privacy/box-texts.ts';
import type { TextReader } from '../../text-reading/reader.ts';

const TOUCHES = 0.1;
const MARGIN = 6;
const MIN_SIDE = 4;
/**
 * Lower crops grow by a whole factor: 80 / 32 gives 3, while a height of 16 would give 5 and is
 * held at 4.
 */
const READABLE_HEIGHT = 80;
const MAX_SCALE = 4;
const LINE_INSIDE = 0.6;

/** Whether the box touches any word. */
export const clipsText = ({ lines }: { lines: readonly TextLine[] }, box: Rect): boolean =>
  lines.some((line) => wordsOf(line).some((word) => shareInside(word.box, box) >= TOUCHES));

/** Without the words that the crop's sides cut. */
function wholeWordsOf(line: TextLine, crop: Size): string {
  const [, top, , height] = line.box;
  if (Math.min(crop.h, top + height) - Math.max(0, top) < LINE_INSIDE * height) return '';
  // A word that reaches the outermost pixel at either side may go on beyond it, so its text can't
  // be relied on.
  const whole = wordsOf(line).filter(({ box: [x, , w] }) => x > 1 && x + w < crop.w - 1);
  return whole.length > 0 ? textOfWords(line.text, whole) : '';
}

/** Reads the box's area alone, enlarged when it is low. */
export async function readBox(reader: Pick<TextReader, 'read'>, still: string, [x, y, w, h]: Rect): Promise<string[]> {
  const picture = (await loadSharp())(still);
  const size = await picture.metadata();
  const [left, top] = [Math.max(0, Math.floor(x - MARGIN)), Math.max(0, Math.floor(y - MARGIN))];
  const width = Math.min(size.width - left, Math.ceil(w + 2 * MARGIN));
  const height = Math.min(size.height - top, Math.ceil(h + 2 * MARGIN));
  // Also catches a box beyond the picture's edge, where the sizes come out negative and sharp
  // would refuse to extract.
  if (width < MIN_SIDE || height < MIN_SIDE) return [];

  const scale = Math.min(MAX_SCALE, Math.ceil(READABLE_HEIGHT / height));
  const crop = { w: width * scale, h: height * scale };
  // The random part keeps two readings of one still from writing over each other's crop.
  const file = `${still}.box_${randomUUID()}.png`;
  try {
    await picture.extract({ left, top, width, height }).resize(crop.w, crop.h, { kernel: 'lanczos3' }).toFile(file);
    const [reading] = await reader.read([file]);
    return [...new Set(reading?.lines.map((line) => wholeWordsOf(line, crop)))].filter(Boolean);
  } finally {
    // A failed removal must not replace the texts found or the error on its way to the caller.
    await rm(file, { force: true }).catch(() => {});
  }
}
