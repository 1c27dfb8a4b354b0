// Around the recognition model: the crops it is given, and how its answer becomes a line with the boxes of its words.

import { createHash } from 'node:crypto';
import { sum } from '../../../shared/numbers.ts';
import { parseJson, textOr } from '../../../shared/plain.ts';
import type { TextLine, TextWord } from '../../../shared/reading.ts';
import { pixelRect, type Rect, unionOf } from '../../../shared/rects.ts';
import { planesOf, type RgbPicture, resized } from '../rgb.ts';

export const REC_H = 48;
/** In a wider input the models lose letters. */
const REC_WIDTH = Object.freeze({ least: 320, most: 1600 });
const VERTICAL_RATIO = 1.5;
const COVER_REACH = 0.3;
/** In heights of the line: how far before a piece's greatest length it may end, and half of what a gap takes. */
const CUT_REACH = 12;
const GAP_REACH = 0.1;

export interface Decoded {
  text: string;
  conf: number;
  /** The time step of each character. */
  ts: number[];
}

export interface CropReading extends Decoded {
  /** Pixels of the model's input for each time step. */
  cell: number;
  /** The crop's width in that input. */
  rw: number;
}

const isVertical = (w: number, h: number) => h >= VERTICAL_RATIO * w;

/** The characters that a recognition model's configuration lists. */
export function parseDict(yaml: string): string[] {
  const lines = yaml.split(/\r?\n/);
  const heading = lines.findIndex((line) => line.trim() === 'character_dict:');
  const characters: string[] = [];
  for (const line of heading === -1 ? [] : lines.slice(heading + 1)) {
    const value = /^\s*- (.+)$/s.exec(line)?.[1];
    if (value === undefined) break;
    if (/^'.*'$/s.test(value)) characters.push(value.slice(1, -1).replaceAll("''", "'"));
    else characters.push(/^".*"$/s.test(value) ? textOr(parseJson(value), value) : value);
  }
  return characters;
}

/** Of these columns the one around which the least changes from row to row: a gap between two words. */
function widestGap({ data, w }: RgbPicture, [left, top, width, height]: Rect): number {
  const ink = Array.from({ length: width }, (_, column) => {
    let total = 0;
    for (let y = top + 1; y < top + height; y++) {
      const at = (y * w + left + column) * 3;
      for (let plane = at; plane < at + 3; plane++) total += Math.abs((data[plane] ?? 0) - (data[plane - 3 * w] ?? 0));
    }
    return total;
  });
  const reach = Math.ceil(height * GAP_REACH);
  const around = ink.map((_, column) => sum(ink.slice(Math.max(0, column - reach), column + reach + 1)));
  return left + around.lastIndexOf(Math.min(...around.slice(reach, width - reach)));
}

/** A line too long for the model is cut into pieces, where possible between two words. */
export function cropBoxes(box: Rect, picture: RgbPicture): Rect[] {
  const [x, y, w, h] = pixelRect(box, picture) ?? [0, 0, 0, 0];
  const longest = Math.floor((h * REC_WIDTH.most) / REC_H);
  const crops: Rect[] = [];
  let from = x;
  while (x + w - from > longest) {
    const reach = CUT_REACH * h;
    const to = widestGap(picture, [from + longest - reach, y, reach, h]);
    crops.push([from, y, to - from, h]);
    from = to;
  }
  return w > 0 ? [...crops, [from, y, x + w - from, h]] : [];
}

export const cropKey = ({ w, h, data }: RgbPicture): string =>
  createHash('sha256').update(`${w}x${h}x3:`).update(data).digest('hex');

export async function recInput(crop: RgbPicture) {
  const turned = isVertical(crop.w, crop.h);
  const ratio = turned ? crop.h / crop.w : crop.w / crop.h;
  const rw = Math.min(REC_WIDTH.most, Math.ceil(REC_H * ratio));
  const width = Math.max(REC_WIDTH.least, rw);
  const prepared = await resized(crop, { w: rw, h: REC_H }, turned ? 270 : 0);
  return { rw, width, planes: planesOf(prepared, width, (byte) => byte / 127.5 - 1) };
}

function bestClass(row: Float32Array): number {
  // The probabilities add up to one, and most steps are blank.
  if ((row[0] ?? 0) > 0.5) return 0;
  let best = 0;
  for (let at = 1; at < row.length; at++) if ((row[at] ?? 0) > (row[best] ?? 0)) best = at;
  return best;
}

/**
 * The dictionary begins with the blank and ends with the space. A model that loses spaces mostly still suspects
 * them: with `spaceAbove`, a blank step at which the space is more probable than that counts as one.
 */
export function ctcDecode(probabilities: Float32Array, classes: number, dictionary: string[], spaceAbove = 1): Decoded {
  const decoded: Decoded = { text: '', conf: 0, ts: [] };
  const sure: number[] = [];
  for (let step = 0, previous = 0; (step + 1) * classes <= probabilities.length; step++) {
    const row = probabilities.subarray(step * classes, (step + 1) * classes);
    const best = bestClass(row);
    const isNew = best !== 0 && best !== previous;
    const suspectsSpace = best === 0 && (row[dictionary.length - 1] ?? 0) > spaceAbove && /\S$/.test(decoded.text);
    const character = isNew ? (dictionary[best] ?? '') : suspectsSpace ? ' ' : '';
    previous = best;
    if (isNew) sure.push(row[best] ?? 0);
    if (character === ' ' && spaceAbove < 1 && decoded.text.endsWith(' ')) continue;
    decoded.text += character;
    decoded.ts.push(...Array.from({ length: character.length }, () => step));
  }
  return { ...decoded, conf: sure.reduce((total, one) => total + one, 0) / (sure.length || 1) };
}

/** Null for a blank reading. */
export function toLine(crop: Rect, { text, conf, ts, cell, rw }: CropReading): TextLine | null {
  if (!text.trim()) return null;
  const [x, y, w, h] = crop;
  const stepWidth = (cell * w) / rw;
  const startOf = (at: number) => x + Math.min(w - 1, Math.floor((ts[at] ?? 0) * stepWidth));
  const endOf = (at: number) => x + Math.min(w, Math.ceil(((ts[at] ?? Infinity) + 1) * stepWidth));
  const reach = Math.ceil(h * COVER_REACH);
  const between = (left: number, right: number): Rect =>
    isVertical(w, h) ? crop : [left, y, Math.max(1, right - left), h];

  const words = [...text.matchAll(/[^ ]+/g)].map(({ 0: word, index: at }): TextWord => {
    const after = at + word.length;
    const [left, right] = [startOf(at), endOf(after - 1)];
    const coverLeft = Math.min(left, Math.max(left - reach, at === 0 ? x : startOf(at - 1)));
    const coverRight = Math.max(right, Math.min(right + reach, endOf(after)));
    return { text: word, at, conf, box: between(left, right), cover: between(coverLeft, coverRight) };
  });
  return { text: text.trimEnd(), conf: Math.round(conf * 1000) / 1000, box: crop, words, engine: 'ppocr' };
}

/** A line that was cut is one line again. */
export function joinPieces([first, ...rest]: readonly TextLine[]): TextLine[] {
  if (!first) return [];
  const line = { ...first, words: [...first.words] };
  for (const { text, conf, box, words } of rest) {
    const begins = line.text.length + 1;
    line.words.push(...words.map((word) => ({ ...word, at: begins + (word.at ?? 0) })));
    line.text += ` ${text}`;
    line.conf = Math.min(line.conf ?? 1, conf ?? 1);
    line.box = unionOf([line.box, box]);
  }
  return [line];
}
