// Turns the arguments of rules into the plain values that an engine can take: no instances, functions or accessors.
// What cannot be handed over faithfully becomes `SKIP`.

import { fieldsOf, isRecord, type PlainRecord } from '../../../shared/plain.ts';
import { SKIP } from './row.ts';

export type OrSkip<T> = T | typeof SKIP;

export const PLATFORM = process.platform === 'win32' ? 'win32' : 'posix';

export const pathContext = () => ({ platform: PLATFORM, cwd: process.cwd(), onWindows: PLATFORM === 'win32' });

export const isPrim = (value: unknown): boolean =>
  value === null || ['undefined', 'string', 'number', 'boolean'].includes(typeof value);

/** Of anything but a primitive, only whether it is a list. */
export const prim = (value: unknown): unknown => (isPrim(value) ? value : Array.isArray(value) ? [] : {});

export const isPlainRecord = (value: unknown): value is PlainRecord =>
  isRecord(value) && [Object.prototype, null].includes(Object.getPrototypeOf(value));

/** The list, unless something in it cannot be handed over. */
export const noSkip = <T>(values: T[]): OrSkip<T[]> => (values.some((value) => value === SKIP) ? SKIP : values);

/** The same for a record. */
export const allOf = <T extends object>(record: T): OrSkip<T> => (Object.values(record).includes(SKIP) ? SKIP : record);

/** The row of a rule that takes one primitive. */
export const ONE_VALUE = { args: ([value]: [unknown, ...unknown[]]) => [prim(value)] };

/** Every key, each as a primitive. */
export function primFields(value: unknown, keys: readonly string[]): unknown {
  if (typeof value !== 'object' || value === null) return prim(value);
  return Object.fromEntries(keys.map((key) => [key, prim(Reflect.get(value, key))]));
}

/** The keys that it has, as they are. */
export function pickRaw(value: unknown, keys: readonly string[]): unknown {
  if (typeof value !== 'object' || value === null) return prim(value);
  return Object.fromEntries(
    keys.filter((key) => Object.hasOwn(value, key)).map((key) => [key, Reflect.get(value, key)]),
  );
}

export const isFlat = (value: unknown): boolean =>
  isPrim(value) || (isPlainRecord(value) && !Object.hasOwn(value, '__proto__') && Object.values(value).every(isPrim));

export const flat = (value: unknown): unknown => (isFlat(value) ? value : SKIP);

export const primList = (list: unknown): unknown =>
  Array.isArray(list)
    ? Object.keys(list).length === list.length && list.every(isPrim)
      ? [...list]
      : SKIP
    : prim(list);

/** As `pickRaw`, for a plain record whose values under these keys are primitives. Only the chain of sessions may be a list. */
export function guardRec(value: unknown, keys: readonly string[]): unknown {
  if (isPrim(value)) return value;
  if (!isPlainRecord(value)) return SKIP;
  const members = keys.flatMap((key) => {
    const own = Object.getOwnPropertyDescriptor(value, key);
    if (!own) return [];
    if (key === 'edit_sessions' && Array.isArray(own.value)) return [[key, primList(own.value)]];
    return [[key, 'value' in own && isPrim(own.value) ? own.value : SKIP]];
  });
  return allOf(Object.fromEntries(members));
}

/** In minutes, positive west of Greenwich; 0 for what is no date. */
export const tzOffsetAt = (value: unknown): number =>
  (typeof value === 'string' && new Date(value).getTimezoneOffset()) || 0;

export function jsonOf(value: unknown): OrSkip<string> {
  try {
    return value === SKIP ? SKIP : JSON.stringify(value);
  } catch {
    return SKIP;
  }
}

export const SIG_KEYS = ['mtimeMs', 'size'];
const ACTION_NAMES = ['read', 'createSop', 'newVersion', 'replaceTip', 'publish', 'delete', 'manageLibrary'];

export function capsProj(caps: unknown): unknown {
  if (!isRecord(caps)) return typeof caps === 'function' ? SKIP : prim(caps);
  return { ...fieldsOf(primFields(caps, ['governed', 'position', 'reason'])), can: primFields(caps.can, ACTION_NAMES) };
}

/** Only the kinds of the sources that a request would merge. */
export function mergeProj(payload: unknown): unknown {
  if (!isRecord(payload)) return prim(payload);
  const kindOf = (source: unknown) => primFields(source, ['kind']);
  const itemOf = (item: unknown) =>
    isRecord(item) ? { source: kindOf(item.source), kind: prim(item.kind) } : prim(item);
  return {
    source: kindOf(payload.source),
    sources: Array.isArray(payload.sources) ? payload.sources.map(itemOf) : undefined,
  };
}
