/*
 * Feeds parseJsonObject replies that are sound, repairable or hopeless, and then very deep or
 * polluting ones.
 */
import { expect, test } from 'vitest';
import { parseJsonObject } from './json-reply.ts';

test.each([
  ['Here:\n```json\n{"a": "}]"}\n```', { a: '}]' }],
  ['{not json} {"a": 1}', { a: 1 }],
  ['[{"a": 1}, {"a": 2}]', { a: 1 }],
  ['{"a": [1, null,], }', { a: [1, null] }],
  ['{"a": 1"}', { a: 1 }],
  ['{"a": 1, ""b": 2}', { a: 1, b: 2 }],
  ['{"steps": [{"a": 1}, {"a"', null],
  ['{"a": [1]]', null],
  ["{'a': 1}", null],
  ['{"a": 1.}', null],
  ['', null],
])('%s', (reply, value) => {
  expect(parseJsonObject(reply)).toEqual(value);
});

test('hostile replies neither throw nor pollute', () => {
  for (const sign of ['{', '[', '{"a":', '"', '{}x{,}'])
    expect(() => parseJsonObject(`{"a":${sign.repeat(100_000)}`)).not.toThrow();
  // The trailing comma leads to tolerantParse, where Object.fromEntries makes "__proto__" a plain
  // own member, so steps is not inherited through it.
  expect(parseJsonObject('{"__proto__": {"steps": []},}')?.steps).toBeUndefined();
});
