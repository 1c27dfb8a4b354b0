// The recording of a meeting shows faces beside the shared screen, or over a corner of it. This finds what to keep.

import { sum } from '../../../../shared/numbers.ts';
import { type FrameThumb, SAMPLE_H, SAMPLE_W, type SampleBox, type TimeRange } from '../../../../shared/recording.ts';
import { type Crop, EDGES, fractionsOf, greyOf, isWhole, largest, overlaps, type Side, WHOLE } from './crop.ts';
import { cutLive, type LiveBlob, liveBlobs, quietLive } from './live-tiles.ts';
import { SH, SW, stripOn } from './strip.ts';
import { toWindowEdge } from './window-edge.ts';

const AGREE = 0.02;
const THUMB_MARGIN_S = 10;
const MIN_QUIET_STEPS = 20;
const SAME_STRIP_DIFF = 18;
const MEETING_ACTION_S = 3;

export interface MeetingLayout {
  crop: Crop;
  strip: Side | null;
  /** The number of moving tiles. */
  live: number;
  /** Where the tile is when there is no strip: "top right", "left". */
  corner?: string;
  /** A still that shows the strip. */
  ref?: Buffer;
}

/** The strip that more than half of the stills agree on. */
async function commonStrip(stills: readonly Buffer[]) {
  const looks = await Promise.all(stills.map((png) => greyOf(png, SW, SH).then(stripOn, () => null)));
  const found = looks.flatMap((finding, at) => (finding ? [{ ...finding, ref: stills[at] }] : []));
  const groups = found.map(({ edge, content }) =>
    found.filter(
      (other) => other.edge === edge && EDGES.every((at) => Math.abs(other.content[at] - content[at]) < AGREE),
    ),
  );
  const group = largest(groups, ({ length }) => length) ?? [];
  const [first] = group;
  if (!first || group.length <= stills.length / 2) return null;
  const all = (edge: keyof Crop) => group.map(({ content }) => content[edge]);
  const { min, max } = Math;
  const content = { x0: min(...all('x0')), y0: min(...all('y0')), x1: max(...all('x1')), y1: max(...all('y1')) };
  return { ...first, content };
}

function cornerOf(blobs: readonly LiveBlob[]): string {
  const { x0, y0, x1, y1 } = largest(blobs, ({ n }) => n) ?? WHOLE;
  const third = (centre: number, low: string, high: string) => (centre < 1 / 3 ? low : centre > 2 / 3 ? high : '');
  return `${third((y0 + y1) / 2, 'top', 'bottom')} ${third((x0 + x1) / 2, 'left', 'right')}`.trim();
}

/** Null when nothing is to be cut off. A picture that can't be read counts as one without a strip. */
export async function layoutFor(
  stretch: TimeRange & { thumbs: readonly FrameThumb[]; stills: readonly Buffer[] },
): Promise<MeetingLayout | null> {
  const { thumbs, start, end, stills } = stretch;
  const strip = await commonStrip(stills);
  const area = strip?.content ?? WHOLE;
  const { rate, quiet } = await quietLive(thumbs, start - THUMB_MARGIN_S, end + THUMB_MARGIN_S);
  const blobs = quiet >= MIN_QUIET_STEPS ? liveBlobs(rate) : [];
  const inside = blobs.filter((blob) => overlaps(blob, area));
  const cut = inside.length > 0 ? cutLive(area, inside) : null;
  const crop = cut ? await toWindowEdge(cut, area, inside, stills) : area;
  if (strip) return { crop, strip: strip.edge, live: blobs.length, ref: strip.ref };
  const corner = cornerOf(inside);
  return isWhole(crop) ? null : { crop, strip: null, live: blobs.length, ...(corner && { corner }) };
}

/** `actions` are the times at which something was done on the screen. */
export function meetingOnly(
  { t, box, camera }: { t: number; box?: SampleBox | null; camera?: boolean },
  actions: readonly number[],
  crop = WHOLE,
): boolean {
  if (!camera || (box && !overlaps(fractionsOf(box, SAMPLE_W, SAMPLE_H), crop))) return false;
  return actions.every((action) => Math.abs(action - t) > MEETING_ACTION_S);
}

export async function sameStrip(png: Buffer, ref: Buffer, layout: Pick<MeetingLayout, 'crop' | 'strip'> | null) {
  if (!layout?.strip) return false;
  const { x0, y0, x1, y1 } = layout.crop;
  const area = {
    ...WHOLE,
    ...{ right: { x0: x1 }, left: { x1: x0 }, top: { y1: y0 }, bottom: { y0: y1 } }[layout.strip],
  };
  try {
    const [one, other] = await Promise.all([greyOf(png, 16, 48, area), greyOf(ref, 16, 48, area)]);
    return sum(Array.from(one, (value, at) => Math.abs(value - (other[at] ?? 0)))) / one.length <= SAME_STRIP_DIFF;
  } catch {
    return false;
  }
}
