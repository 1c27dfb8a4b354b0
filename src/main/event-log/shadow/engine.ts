// The optional rules-engine module as the program meets it. Nothing that it answers is believed before it is tested.

import { createRequire } from 'node:module';
import { fieldsOf, isRecord, textOrNull } from '../../../shared/plain.ts';

export type AsyncOperation = 'foldReadsAsync' | 'packageCompareAsync' | 'importCompareAsync';
type Operation = AsyncOperation | 'rulesCall' | 'rulesContentSha256' | 'rulesInfo';

export interface Engine {
  offers(operation: Operation): boolean;
  call(operation: Operation, ...args: unknown[]): unknown;
}

export type EngineFailure = { skip: string } | { error: string };

const U16_KEY = '\u0000u16';
const SLICE = 4096;

/** A native module or a script. Throws when it cannot be loaded. */
export function loadEngine(file: string): Engine {
  const exported: object = Object(createRequire(import.meta.url)(file));
  const offers = (operation: Operation) => typeof Reflect.get(exported, operation) === 'function';
  if (!offers('rulesCall') || !offers('rulesContentSha256')) throw new Error('not the rules engine');
  return { offers, call: (operation, ...args) => Reflect.apply(Reflect.get(exported, operation), exported, args) };
}

/** Null for an answer that is ok. */
export function failureOf(answer: unknown): EngineFailure | null {
  const { ok, skip, error } = fieldsOf(answer);
  if (ok === true) return null;
  return skip ? { skip: String(skip) } : { error: textOrNull(error) ?? 'no-result' };
}

/** A text that is not well-formed comes back as a list of its code units. */
export function decode(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(decode);
  if (!isRecord(value)) return value;
  const units = value[U16_KEY];
  if (Object.keys(value).length !== 1 || !Array.isArray(units)) {
    return Object.fromEntries(Object.entries(value).map(([key, member]) => [key, decode(member)]));
  }
  let text = '';
  for (let at = 0; at < units.length; at += SLICE) text += String.fromCharCode(...units.slice(at, at + SLICE));
  return text;
}
