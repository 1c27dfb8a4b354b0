/*
 * Sends values through packing, one joined parcel and back, and checks that they return strictly
 * equal, or that packing or opening refuses them.
 */
import { expect, test } from 'vitest';
import { openParcel, pack, parcelPieces, unpack } from './wire.ts';

const asParcel = (value: unknown) => Buffer.concat(parcelPieces(pack(value)));

test.each<[string, unknown]>([
  ['absent values', [undefined, { a: undefined }, null]],
  ['numbers that JSON lacks', [Number.NaN, Number.NEGATIVE_INFINITY]],
  ['texts that look like marks', ['\u0000u', '\u0000b0', '\u0000', 'a"\u0000u']],
  ['half a surrogate pair', '\ud83d'],
  ['bytes, empty or with line ends', { a: new Uint8Array(), b: [new Uint8Array([10, 0, 10])] }],
  ['a part of a larger buffer', new Uint8Array([1, 2, 3, 4]).subarray(1, 3)],
])('%s cross unchanged', (_name, value) => {
  expect(unpack(openParcel(asParcel(value)))).toStrictEqual(value);
});

test('a field named __proto__ stays a field', () => {
  // The undefined beside the record puts a mark into the JSON, so unpack walks the value and sets
  // each field again instead of returning the parsed JSON as it is.
  const crossed = unpack(pack([JSON.parse('{"__proto__":{"admin":true}}'), undefined]));
  expect(JSON.stringify(crossed)).toBe('[{"__proto__":{"admin":true}},null]');
});

// The parcel begins with "10,9": ten bytes of JSON and nine of data. Without its last byte the
// sizes add up to one more than is there.
test('what is not plain data, and a parcel cut short, are refused', () => {
  for (const value of [new Map(), Promise.resolve(), 1n, { run() {} }]) expect(() => pack(value)).toThrow('plain data');
  expect(() => openParcel(asParcel(new Uint8Array(9)).subarray(0, -1))).toThrow('incomplete');
});
