// Readers for data that comes from outside (a page, a file, the network) and is `unknown` until tested.

export type PlainRecord = Record<string, unknown>;

/** The field names of `T`, with values that nobody has tested yet. */
export type Untested<T> = { [K in keyof T]?: unknown };

export function isRecord(value: unknown): value is PlainRecord {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}

/** Opens a value for reading under the field names of `T`; anything but a record has no fields. */
export function fieldsOf<T = PlainRecord>(value: unknown): Untested<T> {
  return isRecord(value) ? (value as Untested<T>) : {};
}

export function listOf(value: unknown): unknown[] {
  return Array.isArray(value) ? value : [];
}

/** The value when it is a text with something in it, else null. */
export function textOrNull(value: unknown): string | null {
  return typeof value === 'string' && value !== '' ? value : null;
}

export function textOr(value: unknown, fallback = ''): string {
  return typeof value === 'string' ? value : fallback;
}

export function finiteOrNull(value: unknown): number | null {
  return typeof value === 'number' && Number.isFinite(value) ? value : null;
}

export function integerOrNull(value: unknown): number | null {
  return Number.isInteger(value) ? finiteOrNull(value) : null;
}

export function isOneOf<const T>(choices: readonly T[], value: unknown): value is T {
  return choices.some((choice) => choice === value);
}

/** The value of a JSON text, or undefined when it is not one. */
export function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}
