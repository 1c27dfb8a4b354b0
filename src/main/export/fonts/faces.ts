// Chooses a face for every character of a text, and cuts the faces down to those characters.
// Exports need no font of the system: their text is drawn in these on every computer.

import { readFile } from 'node:fs/promises';
import { create, type Font } from '@cantoo/fontkit';
import subsetFont from 'subset-font';
import { type FontFile, fontFilesFor } from './font-files.ts';

export const WEIGHTS = [400, 600] as const;
export type Weight = (typeof WEIGHTS)[number];

export interface Face {
  family: string;
  weight: Weight;
  /** Those of the text that this face draws. */
  characters: Set<string>;
  /** For measuring and for outlines. */
  font: Font;
  /** A TTF or WOFF2 file that has them. */
  data: Buffer;
}

export interface FaceRun {
  text: string;
  /** Null for what none of the faces has, such as Arabic or emoji. */
  face: Face | null;
}

const ASCII = String.fromCharCode(...Array.from({ length: 95 }, (_, at) => 32 + at));
const BASELINE = `${ASCII}\u00a0·–—‘’“”…«»`;
/** No ligatures or alternates: a command that is copied out of a PDF must come back letter for letter. */
const FEATURES = ['kern', 'mark', 'mkmk'];

const instances = new Map<string, Promise<Pick<Face, 'font' | 'data'>>>();

/** With every axis pinned: a PDF holds a variable face only as drawings, at four times the size. */
async function makeInstance({ path, axes }: FontFile, weight: Weight) {
  const whole = { keepAllGlyphs: true, keepFeatures: FEATURES, variationAxes: { ...axes, wght: weight } };
  const data = await subsetFont(await readFile(path), '', { ...whole, targetFormat: 'sfnt' });
  const font = create(data);
  if ('fonts' in font) throw new Error(`${path} is not a single font`);
  return { font, data };
}

function instanceOf(file: FontFile, weight: Weight) {
  const key = `${weight} ${file.path}`;
  const instance = instances.get(key) ?? makeInstance(file, weight);
  instances.set(key, instance);
  return instance;
}

export const codePointOf = (character: string): number => character.codePointAt(0) ?? 0;

/** The whole faces that `text` needs. Each character is in one at most: Inter, else the language's, else another. */
export async function facesFor(text: string, lang: string, weight: Weight): Promise<Face[]> {
  const faces: Face[] = [];
  // Private characters mean something else in every font.
  let missing = new Set(text.replace(/[\p{Cc}\p{Co}]/gu, ''));
  for await (const file of fontFilesFor(text, lang)) {
    const wanted = [...missing].filter((character) => file.mayHave(codePointOf(character)));
    if (wanted.length === 0) continue;
    const { font, data } = await instanceOf(file, weight);
    const characters = new Set(wanted.filter((character) => font.hasGlyphForCodePoint(codePointOf(character))));
    if (characters.size > 0) faces.push({ family: file.family, weight, characters, font, data });
    missing = missing.difference(characters);
    if (missing.size === 0) break;
  }
  return faces;
}

/** As `facesFor`, with files that hold nothing but the text's characters and the common ones. */
export async function subsetFaces(
  text: string,
  lang: string,
  weight: Weight,
  targetFormat: 'sfnt' | 'woff2' = 'sfnt',
): Promise<Face[]> {
  // A letter that is followed by its accent is drawn as the one character for both.
  const faces = await facesFor(BASELINE + text + text.normalize('NFC'), lang, weight);
  return Promise.all(
    faces.map(async (face) => ({
      ...face,
      data: await subsetFont(face.data, [...face.characters].join(''), { targetFormat }),
    })),
  );
}

/** The text, cut wherever the face changes. */
export function runsOf(text: string, faces: readonly Face[]): FaceRun[] {
  const runs: FaceRun[] = [];
  for (const character of text) {
    const face = faces.find(({ characters }) => characters.has(character)) ?? null;
    const last = runs.at(-1);
    if (last?.face === face) last.text += character;
    else runs.push({ text: character, face });
  }
  return runs;
}
