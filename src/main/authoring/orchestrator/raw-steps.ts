// When the model gives no list for a piece of the source, that piece stays in the SOP as it was written.

import { isMarkerLine } from '../../../shared/picture-markers.ts';
import { fileNamedIn, HEADING_RE, NUMBERED_RE } from '../../../shared/source-text.ts';
import type { ModelStep } from '../../shell/ai/model-sop.ts';

const isCaption = (line: string) => line.trim() === '' || HEADING_RE.test(line) || fileNamedIn(line) !== undefined;

/** One step, unless the text numbers its own or has pictures: a step shows only one. */
export function rawTextSteps(text: string): ModelStep[] {
  const pieces: string[][] = [];
  for (const line of text.split('\n')) {
    const piece = pieces.at(-1);
    const opens = NUMBERED_RE.test(line) && piece?.some((earlier) => !isCaption(earlier));
    const closed = line.trim() !== '' && piece?.some(isMarkerLine);
    if (!piece || opens || closed) pieces.push([line]);
    else piece.push(line);
  }
  return pieces
    .map((lines) => ({ instruction: lines.join('\n').trim(), notes: '', image_caption: '' }))
    .filter(({ instruction }) => instruction !== '');
}
