// One track of the recording: what it needs from a decoder, and where and when its samples lie.

import type { ISOFile, SampleEntry } from 'mp4box';
import { type IndexReading, readIndexBoxes } from './index-boxes.ts';
import type { RangeReader } from './ranges.ts';

type Trak = ISOFile['moov']['traks'][number];

const RUN_BYTES = 8 * 2 ** 20;
/** Two clips that are this near to each other were only divided, and nothing lies between them. */
const SAME_SECONDS = 0.002;

export interface TrackSample {
  offset: number;
  size: number;
  /** Seconds of the track's own time. */
  t: number;
  isKey: boolean;
}

/** What plays without a cut: seconds of the track's own time, and of the recording. Whatever lies in none was cut out. */
export interface Clip {
  from: number;
  to: number;
  /** When it begins in the recording. */
  at: number;
}

export interface Track {
  description: SampleEntry;
  /** By how many quarters its pictures are turned to the right to be upright. Null when they are mirrored. */
  turns: number | null;
  isFragmented: boolean;
  /** In the order in which they play. */
  clips: Clip[];
  /** To be called once, and only for a track that can be decoded: raw sound has 48,000 samples a second. */
  samples(): TrackSample[];
}

/** What the edit list says. A media element heeds only where it begins. */
function clipsOf({ edts, mdia }: Trak, movieTimescale: number): Clip[] {
  const clips: Clip[] = [];
  let at = 0;
  for (const { media_time, segment_duration } of edts?.elst?.entries ?? []) {
    const length = segment_duration / movieTimescale;
    const from = media_time / mdia.mdhd.timescale;
    const last = clips.at(-1);
    const goesOn =
      last && Math.abs(last.to - from) < SAME_SECONDS && Math.abs(last.at + last.to - last.from - at) < SAME_SECONDS;
    if (media_time >= 0 && goesOn) last.to = from + length;
    else if (media_time >= 0) clips.push({ from, to: from + length, at });
    at += length;
  }
  // Recorders are careless about the length of an uncut track, and the recording's own length ends it anyway.
  const [first = { from: 0, at }] = clips;
  return clips.length > 1 ? clips : [{ ...first, to: Number.POSITIVE_INFINITY }];
}

function turnsOf({ tkhd }: Trak): number | null {
  const [across = 1, fall = 0, , rise = 0, down = 1] = [...tkhd.matrix];
  const isMirrored = across * down - fall * rise < 0;
  const turns = [across > 0, fall > 0, across < 0, fall < 0].indexOf(true);
  return isMirrored || turns < 0 ? null : turns;
}

function samplesOf(file: ISOFile, trak: Trak): TrackSample[] {
  for (const other of file.moov.traks) other.samples = [];
  file.buildTrakSampleLists(trak);
  file.updateSampleLists();
  const samples = trak.samples.map(({ offset, size, cts, timescale, is_sync }) => {
    return { offset, size, t: cts / timescale, isKey: is_sync };
  });
  const isIndexed = samples.length > 0 && samples.every(({ offset, size }) => size > 0 && offset >= 0);
  if (!isIndexed) throw new Error('samples not indexed');
  return samples;
}

/** The first track of that kind, if there is one. */
export async function readTrack(
  ranges: RangeReader,
  kind: 'vide' | 'soun',
  how: IndexReading = {},
): Promise<Track | null> {
  const file = await readIndexBoxes(ranges, how);
  const trak = file.moov.traks.find(({ mdia }) => mdia.hdlr.handler === kind);
  const description = trak?.mdia.minf.stbl.stsd.entries[0];
  if (!trak || !description) return null;
  return {
    description,
    turns: turnsOf(trak),
    isFragmented: !!file.moov.mvex,
    clips: clipsOf(trak, file.moov.mvhd.timescale),
    samples: () => samplesOf(file, trak),
  };
}

export const liesWithin = ({ offset, size }: TrackSample, ranges: RangeReader) => offset + size <= ranges.size;

/** A run spans the other track's samples between its own: skipping them would take a request for every picture. */
function runsOf(samples: readonly TrackSample[]) {
  const runs: { start: number; end: number; samples: TrackSample[] }[] = [];
  for (const sample of samples) {
    const [run, end] = [runs.at(-1), sample.offset + sample.size];
    if (run && sample.offset >= run.end && end - run.start <= RUN_BYTES) {
      run.samples.push(sample);
      run.end = end;
    } else {
      runs.push({ start: sample.offset, end, samples: [sample] });
    }
  }
  return runs;
}

/** Each sample with its bytes, which are good until the next one is asked for. */
export async function* withData(samples: readonly TrackSample[], ranges: RangeReader) {
  for (const run of runsOf(samples)) {
    const bytes = await ranges.read(run.start, run.end - run.start);
    for (const sample of run.samples) {
      const at = sample.offset - run.start;
      yield { ...sample, data: bytes.subarray(at, at + sample.size) };
    }
  }
}
