// One track of the recording: what it needs from a decoder, and where and when its samples lie.

import type { ISOFile, SampleEntry } from 'mp4box';
import { readIndexBoxes } from './index-boxes.ts';
import type { RangeReader } from './ranges.ts';

type Trak = ISOFile['moov']['traks'][number];

const RUN_BYTES = 8 * 2 ** 20;

export interface TrackSample {
  offset: number;
  size: number;
  /** Seconds of the recording as it plays. Negative for what was trimmed away. */
  t: number;
  isKey: boolean;
}

export interface Track {
  description: SampleEntry;
  /** Its pictures are stored in another direction than they are shown. */
  isTurned: boolean;
  isFragmented: boolean;
  /** To be called once, and only for a track that can be decoded: raw sound has 48,000 samples a second. */
  samples(): TrackSample[];
}

/** What the edit list adds to a sample's own time. A media element obeys it, so the stills do too. */
function editShift(trak: Trak, movieTimescale: number): number {
  let delay = 0;
  for (const { media_time, segment_duration } of trak.edts?.elst?.entries ?? []) {
    if (media_time >= 0) return delay - media_time / trak.mdia.mdhd.timescale;
    delay += segment_duration / movieTimescale;
  }
  return delay;
}

function samplesOf(file: ISOFile, trak: Trak): TrackSample[] {
  for (const other of file.moov.traks) other.samples = [];
  file.buildTrakSampleLists(trak);
  file.updateSampleLists();
  const shift = editShift(trak, file.moov.mvhd.timescale);
  const samples = trak.samples.map(({ offset, size, cts, timescale, is_sync }) => {
    return { offset, size, t: cts / timescale + shift, isKey: is_sync };
  });
  const isIndexed = samples.length > 0 && samples.every(({ offset, size }) => size > 0 && offset >= 0);
  if (!isIndexed) throw new Error('samples not indexed');
  return samples;
}

/** The first track of that kind, if there is one. */
export async function readTrack(ranges: RangeReader, kind: 'vide' | 'soun', onBox = () => {}): Promise<Track | null> {
  const file = await readIndexBoxes(ranges, onBox);
  const trak = file.moov.traks.find(({ mdia }) => mdia.hdlr.handler === kind);
  const description = trak?.mdia.minf.stbl.stsd.entries[0];
  if (!trak || !description) return null;
  const [across = 1, , , , down = 1] = trak.tkhd.matrix;
  const isTurned = across <= 0 || down <= 0;
  return { description, isTurned, isFragmented: !!file.moov.mvex, samples: () => samplesOf(file, trak) };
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
