// Where a window appears before we can move it. The browser keeps a place under the address of the window's empty
// page, but files it split at the dots and looks it up whole, so by itself it opens every window at some default
// size. We file the place whole, and as the window will be asked for: centred, in the size that its address ends in.

import { fieldsOf, finiteOrNull, isRecord, type PlainRecord } from '../../shared/plain.ts';
import { centred } from '../centred.ts';

export function firstPlaces(remembered: unknown, namedSoFar = ''): PlainRecord {
  const places: PlainRecord = {};
  for (const [piece, value] of Object.entries(fieldsOf(remembered))) {
    // What we filed the last time would hide a screen that has changed since.
    if (piece.includes('.') || !isRecord(value)) continue;
    const name = namedSoFar + piece;
    const [, width, height] = /\/(\d+)x(\d+)$/.exec(piece) ?? [];
    if (width && height) places[name] = centredPlace(Number(width), Number(height), value);
    else Object.assign(places, firstPlaces(value, `${name}.`));
  }
  return places;
}

function centredPlace(width: number, height: number, last: PlainRecord): PlainRecord {
  const edge = (side: string) => finiteOrNull(last[`work_area_${side}`]) ?? 0;
  const area = {
    x: edge('left'),
    y: edge('top'),
    width: edge('right') - edge('left'),
    height: edge('bottom') - edge('top'),
  };
  const at = centred({ width, height }, area);
  const [left, top] = [Math.round(at.x), Math.round(at.y)];
  return { ...last, left, top, right: left + at.width, bottom: top + at.height, maximized: false };
}
