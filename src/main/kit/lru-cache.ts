// A cache bounded by the number of its entries and by an estimate of their size.

import { finiteOrNull } from '../../shared/plain.ts';

export interface LruOptions<Value> {
  maxEntries?: number;
  maxBytes?: number;
  sizeOf?: (value: Value) => number;
}

function estimate(value: unknown): number {
  const length = finiteOrNull(Object(value).length);
  return length === null ? 64 : length * 8;
}

export function createLruCache<Key, Value>(options: LruOptions<Value> = {}) {
  const { maxEntries = 1000, maxBytes = 16 * 2 ** 20, sizeOf = estimate } = options;
  // A map keeps insertion order, so the least recently used entry is always its first.
  const entries = new Map<Key, { value: Value; bytes: number }>();
  const counts = { approxBytes: 0, hits: 0, misses: 0, evictions: 0 };

  function remove(key: Key): void {
    counts.approxBytes -= entries.get(key)?.bytes ?? 0;
    entries.delete(key);
  }

  return {
    has: (key: Key): boolean => entries.has(key),
    get(key: Key): Value | undefined {
      const entry = entries.get(key);
      if (!entry) {
        counts.misses++;
        return undefined;
      }
      counts.hits++;
      entries.delete(key);
      entries.set(key, entry);
      return entry.value;
    },
    /** False when the value alone is larger than the cache; the key is then absent. */
    set(key: Key, value: Value): boolean {
      const bytes = Math.max(0, sizeOf(value) || 0);
      remove(key);
      if (bytes > maxBytes) return false;
      entries.set(key, { value, bytes });
      counts.approxBytes += bytes;
      for (const oldest of entries.keys()) {
        if (entries.size <= maxEntries && counts.approxBytes <= maxBytes) break;
        remove(oldest);
        counts.evictions++;
      }
      return true;
    },
    clear(): void {
      entries.clear();
      counts.approxBytes = 0;
    },
    size: (): number => entries.size,
    stats: () => ({ entries: entries.size, maxEntries, maxBytes, ...counts }),
  };
}
