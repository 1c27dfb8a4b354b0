// The proofs' state files hold their facts by library id.

import { fieldsOf } from '../../../shared/plain.ts';
import { isLibraryId } from '../../../shared/service-ids.ts';

export type ByLibrary<Value> = Readonly<Record<string, Value>>;

/** Drops the entries whose key is no library's id, or for whose value `read` answers null. */
export function readByLibrary<Value>(stored: unknown, read: (value: unknown) => Value | null): ByLibrary<Value> {
  const entries = Object.entries(fieldsOf(stored)).flatMap(([id, given]) => {
    const value = isLibraryId(id) ? read(given) : null;
    return value === null ? [] : [[id, value] as const];
  });
  return Object.fromEntries(entries);
}

export function without<Value>(held: ByLibrary<Value>, libraryId: string): ByLibrary<Value> {
  return Object.fromEntries(Object.entries(held).filter(([id]) => id !== libraryId));
}
