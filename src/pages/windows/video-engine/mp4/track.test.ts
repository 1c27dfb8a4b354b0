/*
 * Runs the track reader over recordings from disk, through an in-memory range reader that logs the
 * length of each read, so that the tests can judge both the samples and the reads they cost.
 */
import { readFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { recording } from '../../../../../test/support/recordings.ts';
import { readTrack, withData } from './track.ts';

function rangesOf(bytes: Buffer) {
  const lengths: number[] = [];
  async function read(offset: number, length: number) {
    lengths.push(length);
    // A plain copy, because slice() on a Buffer would share the file's memory, and the box reader
    // takes the whole `.buffer` behind a slice.
    return new Uint8Array(bytes.subarray(offset, offset + length));
  }
  return { size: bytes.length, read, lengths };
}

test('the index is found without reading the pictures, and these come in one read although sound lies between', async () => {
  const ranges = rangesOf(readFileSync(recording('two-procedures.mp4')));
  const samples = (await readTrack(ranges, 'vide'))?.samples() ?? [];
  // splice(0) also empties the log, so the count below holds only the reads for sample data.
  expect(ranges.lengths.splice(0).reduce((a, b) => a + b)).toBeLessThan(ranges.size / 2);
  expect(await Array.fromAsync(withData(samples, ranges))).toHaveLength(1840);
  expect(ranges.lengths).toHaveLength(1);
});

test('a fragmented file has the same samples as a plain one, to its end', async () => {
  async function picturesOf(name: string) {
    const ranges = rangesOf(readFileSync(recording(name)));
    const samples = (await readTrack(ranges, 'vide'))?.samples() ?? [];
    return Array.fromAsync(withData(samples, ranges), ({ data }) => Buffer.from(data).toString('base64'));
  }
  const plain = await picturesOf('silent.mp4');
  expect(plain).toHaveLength(110);
  expect(await picturesOf('fragmented.mp4')).toEqual(plain);
});
