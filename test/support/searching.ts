// Looks for a word in every file below some folders: in names and texts, inside packages and exports, and on pictures.

import { hash } from 'node:crypto';
import { readdirSync, readFileSync } from 'node:fs';
import path from 'node:path';
import { buffer } from 'node:stream/consumers';
import yauzl from 'yauzl';
import { sniffImageType } from '../../src/main/pictures/picture-type.ts';
import { readPdf } from './exported-files.ts';
import { textOn } from './reading.ts';

export type Piece = [place: string, bytes: Buffer];

const INLINE_PICTURE = /(?:iVBORw0KGgo|\/9j\/|UklGR)[\w+/]{100,}=*/g;

export function filesBelow(folder: string): Piece[] {
  return readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .flatMap((entry): Piece[] => {
      const file = path.join(entry.parentPath, entry.name);
      try {
        return [[path.relative(folder, file), readFileSync(file)]];
      } catch {
        // The running program has removed it.
        return [];
      }
    });
}

async function entriesOf(place: string, bytes: Buffer): Promise<Piece[]> {
  const pieces: Piece[] = [];
  const zip = await yauzl.fromBufferPromise(bytes);
  for await (const entry of zip.eachEntry())
    pieces.push([`${place} > ${entry.fileName}`, await buffer(await zip.openReadStreamPromise(entry))]);
  return pieces;
}

/** The piece itself, and all that is packed in it. */
async function unpacked([place, bytes]: Piece): Promise<Piece[]> {
  const text = bytes.toString('latin1');
  if (text.startsWith('PK\x03\x04')) return (await Promise.all((await entriesOf(place, bytes)).map(unpacked))).flat();
  const pdf = text.startsWith('%PDF') ? await readPdf(bytes) : null;
  const inner = pdf
    ? [Buffer.from(pdf.pages.join()), ...pdf.pictures]
    : [...text.matchAll(INLINE_PICTURE)].map(([data]) => Buffer.from(data, 'base64'));
  return [bytes, ...inner].map((one) => [place, one]);
}

/** A picture is read once, however often it is searched. */
export function createSearch() {
  const read = new Map<string, string>();
  const keyOf = (bytes: Buffer) => hash('sha256', bytes);

  return async function placesThatShow(word: RegExp, given: Piece[]): Promise<string[]> {
    const pieces = (await Promise.all(given.map(unpacked))).flat();
    const pictures = pieces.flatMap(([, bytes]) => (sniffImageType(bytes) ? [[keyOf(bytes), bytes] as const] : []));
    const fresh = [...new Map(pictures)].filter(([key]) => !read.has(key));
    const texts = fresh.length > 0 ? await textOn(fresh.map(([, bytes]) => bytes)) : [];
    for (const [at, [key]] of fresh.entries()) read.set(key, texts[at] ?? '');

    // Without its zeros, a text of two bytes a letter reads like any other.
    const textOf = (bytes: Buffer) => read.get(keyOf(bytes)) ?? bytes.toString('latin1').replaceAll('\0', '');
    const found = pieces.filter(([place, bytes]) => word.test(place) || word.test(textOf(bytes)));
    return [...new Set(found.map(([place]) => place))].sort();
  };
}
