/*
 * Checks the way from samples to timed text with made-up sound and without a page or a model.
 * Square blocks of quiet and loud samples go through the windower, whose regions are compared in
 * frames. Regions in seconds are then packed into windows, and one window built by hand serves to
 * check both the samples read for it and the times mapped back. The same window carries the
 * recogniser's chunks, so the expected segment times follow from its two pieces.
 */
import { describe, expect, test } from 'vitest';
import { readChunks } from './heard-chunks.ts';
import { createAudioWindower } from './speech-finder.ts';
import { mapTime, packRegions, type SpeechRegion, type SpeechWindow, windowSamples } from './window-packing.ts';

const SECOND = 16_000;
const FRAME = 480;
const EVERYTHING = [{ start: 0, end: 999 }];

describe('finding speech', () => {
  /** The lengths, in frames, are quiet and loud by turns. The regions come in frames too. */
  function regionsIn(lengths: number[], blockSize: number): number[][] {
    // Odd places are loud, so a leading 0 makes the sound start loud. The hum is far above the
    // threshold, but its noise floor is as high as itself, so it isn't speech.
    const levels = lengths.flatMap((frames, at) => Array(frames * FRAME).fill(at % 2 ? 5000 : 0));
    const [sound, regions]: [Int16Array, number[][]] = [Int16Array.from(levels), []];
    const windower = createAudioWindower((from, to) => regions.push([from / FRAME, to / FRAME]));
    for (let at = 0; at < sound.length; at += blockSize) windower.push(sound.subarray(at, at + blockSize));
    windower.finish();
    return regions;
  }

  // With the pause of 17 frames the last loud frame is 86, and a pad of 8 ends the region at 95.
  // One more quiet frame gives two regions, the second from 78 - 8 = 70.
  test.for<[string, number[], string]>([
    ['silence', [100], ''],
    ['a steady hum', [0, 200], ''],
    ['a pause of 17 frames', [50, 10, 17, 10, 50], '42,95'],
    ['a pause of 18 frames', [50, 10, 18, 10, 50], '42,68 70,96'],
    ['speech at both ends', [2, 10, 50, 10], '0,20 54,72'],
  ])('%s, in blocks of any size', ([, lengths, regions]) => {
    // 777 is no multiple of a frame, so frames span blocks; 1e6 takes each sound in one go.
    for (const blockSize of [777, 1e6]) expect(regionsIn(lengths, blockSize).join(' ')).toBe(regions);
  });
});

describe('windows', () => {
  const seconds = (...regions: SpeechRegion[]) =>
    regions.map(([from, to]): SpeechRegion => [from * SECOND, to * SECOND]);
  const lengths = (windows: SpeechWindow[]) => windows.map(({ n }) => n / SECOND);

  test('hold whole regions, and only one that is too long is split', () => {
    // The 70 seconds split into 28, 28 and 14. The next 2 fit behind a gap of 0.3, which makes
    // 16.3, but the last 20 need a new window.
    expect(lengths(packRegions(seconds([0, 70], [80, 82], [90, 110]), EVERYTHING))).toEqual([28, 28, 16.3, 20]);
    expect(lengths(packRegions(seconds([0, 10], [20, 30]), [{ start: 25, end: 28 }]))).toEqual([3]);
  });

  const pieces: SpeechWindow['pieces'] = [
    { src: 10 * SECOND, dst: 0, len: 2 * SECOND },
    { src: 50 * SECOND, dst: 2.3 * SECOND, len: SECOND },
  ];
  const window = { id: 0, pieces, n: 3.3 * SECOND };

  test('are silent between their pieces, and map their times back', async () => {
    const samples = await windowSamples(window, async (_, len) => new Int16Array(len).fill(-32768));
    expect([1, 2.1, 3].map((t) => samples[t * SECOND])).toEqual([-1, 0, -1]);
    // Times below zero or not a number count as 0. 2.2 lies in the gap and gives the end of the
    // first piece; 60 is held to the end of the last.
    expect([-1, Number.NaN, 1, 2.2, 2.8, 60].map((t) => mapTime(window, t))).toEqual([10, 10, 11, 12, 50.5, 51]);
  });

  test('what was heard loses its sound notes and loops, but no speech between two notes', () => {
    const texts = [' [Music]', '(laughs) ♪', '[Music] Click Save. [Music]', 'go go go go'];
    const chunks = [null, { text: 'no times' }, ...texts.map((text) => ({ text, ts: [1, null] }))];
    expect(readChunks(window, chunks)).toEqual({
      segments: ['[Music] Click Save. [Music]', 'go'].map((text) => ({ start: 11, end: 51, text })),
      cut: false,
    });
  });

  test('a window keeps its first thousand words', () => {
    // The words all differ, so no repeats are collapsed. The second chunk has room for 400 of its
    // 600 words, and the third is not read.
    const chunk = { ts: [0, 1], text: [...Array(600).keys()].join(' ') };
    const { segments, cut } = readChunks(window, [chunk, chunk, chunk]);
    expect([segments.map(({ text }) => text.split(' ').length), cut]).toEqual([[600, 400], true]);
  });
});
