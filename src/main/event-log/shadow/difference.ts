// Whether two answers are the same, and a word for how they differ that gives nothing of either away.

import { fieldsOf } from '../../../shared/plain.ts';

const typeOf = (value: unknown) => (value === null ? 'null' : Array.isArray(value) ? 'array' : typeof value);

/** The order of keys does not matter, but a key without a value does. */
export function same(a: unknown, b: unknown): boolean {
  if (Object.is(a, b)) return true;
  if (typeof a !== 'object' || typeof b !== 'object' || !a || !b || typeOf(a) !== typeOf(b)) return false;
  const members = Object.entries(a);
  return (
    members.length === Object.keys(b).length &&
    members.every(([key, value]) => Object.hasOwn(b, key) && same(value, Reflect.get(b, key)))
  );
}

export function classify(expected: unknown, answer: unknown, fields: readonly string[] = []): string {
  if (typeOf(expected) !== typeOf(answer)) return `type:${typeOf(expected)}-vs-${typeOf(answer)}`;
  if (typeof expected === 'boolean') return `own-${expected}`;
  if (typeof expected === 'string' && typeof answer === 'string') {
    const script = /\P{ASCII}/u.test(expected + answer) ? '-unicode' : '';
    return `str-${expected.length === answer.length ? 'content' : 'length'}${script}`;
  }
  if (Array.isArray(expected) && Array.isArray(answer)) {
    return expected.length === answer.length ? 'array-content' : 'array-length';
  }
  if (typeOf(expected) !== 'object') return 'value';
  const field = fields.find((name) => !same(fieldsOf(expected)[name], fieldsOf(answer)[name]));
  return field ? `field:${field}` : 'object';
}
