// The pictures of one Word file: photos, number discs and the logo. Word wants no two of them to share an id,
// so a file makes one of these and uses it for all its sections.

import { ImageRun } from 'docx';
import { loadSharp } from '../../pictures/load-sharp.ts';
import { stepNumberInk } from '../brand-colors.ts';
import { textOutline } from '../fonts/text-outline.ts';
import { svgDocument } from '../pictures/annotation-svg.ts';
import { pictureEnding } from '../pictures/picture-bytes.ts';

const sharp = await loadSharp();

/** In pixels. A picture takes the whole width unless that makes it too high. */
export interface Room {
  width: number;
  height: number;
}

export interface AltText {
  title: string;
  name: string;
}

/** Drawn at several times the size at which it is placed, so that it prints sharply. */
const DISC = Object.freeze({ drawn: 96, radius: 45, fontSize: 42, baseline: 63, widestNumber: 74 });

export function fitInto(room: Room, picture: Room): Room {
  const height = Math.max(1, Math.round((room.width * picture.height) / picture.width));
  if (height <= room.height) return { width: room.width, height };
  return { width: Math.max(1, Math.round((room.width * room.height) / height)), height: room.height };
}

async function drawDisc(number: number, color: string): Promise<Uint8Array> {
  const { svg, width } = await textOutline(String(number), 'en', DISC.fontSize);
  const middle = DISC.drawn / 2;
  const squeeze = Math.min(1, DISC.widestNumber / width);
  const place = `translate(${middle - (width * squeeze) / 2} ${DISC.baseline}) scale(${squeeze} 1)`;
  const disc = `<circle cx="${middle}" cy="${middle}" r="${DISC.radius}" fill="${color}"/>`;
  const figure = `<g transform="${place}" fill="${stepNumberInk(color)}">${svg}</g>`;
  return sharp(svgDocument(DISC.drawn, DISC.drawn, disc + figure))
    .png()
    .toBuffer();
}

export type WordPictures = ReturnType<typeof createWordPictures>;

export function createWordPictures() {
  let count = 0;

  async function picture(data: Uint8Array, room: Room, altText: AltText): Promise<ImageRun> {
    const transformation = fitInto(room, await sharp(data).metadata());
    const described = { ...altText, description: '', id: String(++count) };
    return new ImageRun({ type: pictureEnding(data), data, transformation, altText: described });
  }

  async function numberDisc(number: number, color: string, size = 20): Promise<ImageRun> {
    const altText = { title: `Step ${number}`, name: `circle${number}` };
    return picture(await drawDisc(number, color), { width: size, height: size }, altText);
  }

  return { picture, numberDisc };
}
