/*
 * Runs `extractJsonValue` on replies with fences, prose and stray brackets, then on replies that
 * hold no whole value.
 */
import { expect, test } from 'vitest';
import { extractJsonValue } from './json-value.ts';

test.each([
  ['```json\n{"a":1}\n```', { a: 1 }],
  ['```\n{"a":1}', { a: 1 }],
  ['Here [it] is:\n```JSON {"a":1} ```', { a: 1 }],
  ['Sure! {"a":"} \\" {"} Done.', { a: '} " {' }],
  ['The steps: [{"a":1}] and {"b":2}', [{ a: 1 }]],
  ['See [note] {"a":1}', { a: 1 }],
  ['I see {a} screen, [1] and {"steps":[{"a":1}]}. Is {that} right?', { steps: [{ a: 1 }] }],
  [' null ', null],
])('reads %j', (reply, value) => expect(extractJsonValue(reply)).toEqual(value));

// The third reply has complete inner lists, but the search stops at its unclosed outer bracket: no
// fragment passes for the answer.
test.each([
  ['I would [rather] not.', /could not turn this into steps/],
  ['{"title": "cut o', /was cut off/],
  ['Here: {"tags": ["a", "b"], "steps": [{"a": 1}, {"b', /was cut off/],
  [undefined, /empty response/],
])('refuses %j', (reply, sentence) => expect(() => extractJsonValue(reply)).toThrow(sentence));
