// The records in the two kinds of file of a LevelDB database: logs and tables. Checksums are not verified.

import { type Budget, type Cursor, cursorOver, spend } from './byte-cursor.ts';
import { unsnappy } from './snappy.ts';

const LOG = Object.freeze({ blockBytes: 32_768, headerBytes: 7, full: 1, first: 2, middle: 3, last: 4 });
const TABLE = Object.freeze({ footerBytes: 48, magic: 0xdb4775248b80fb57n, trailerBytes: 5, plain: 0, snappy: 1 });
const TAG = Object.freeze({ deletion: 0, value: 1 });

export interface StoredRecord {
  seq: bigint;
  key: Buffer;
  /** Null for a deletion. */
  value: Buffer | null;
}

/** A fault ends the batch; what came before it stays. */
function readBatch(bytes: Buffer, budget: Budget, records: StoredRecord[]): void {
  const batch = cursorOver(bytes);
  try {
    // A batch opens with the sequence number of its first record and a count; the records are
    // numbered on from there. With 100 and a count of 3 they get 100, 101 and 102.
    const [first, count] = [batch.take(8).readBigUInt64LE(), batch.number(4)];
    for (let at = 0; at < count; at++) {
      spend(budget, 'entries', 1);
      const tag = batch.number(1);
      // The length of a record with an unknown tag cannot be known, so nothing after it can be
      // found either.
      if (tag !== TAG.value && tag !== TAG.deletion) return;
      const key = batch.take(batch.varint());
      records.push({ seq: first + BigInt(at), key, value: tag === TAG.value ? batch.take(batch.varint()) : null });
    }
  } catch {}
}

function* fragmentsOf(log: Buffer): Generator<{ type: number; data: Buffer }> {
  for (let start = 0; start < log.length; start += LOG.blockBytes) {
    const block = cursorOver(log.subarray(start, start + LOG.blockBytes));
    // A fragment does not cross a block, so fewer than seven bytes at the end are filler.
    while (block.left() >= LOG.headerBytes) {
      const [, length, type] = [block.take(4), block.number(2), block.number(1)];
      // Leaves this block only; reading resumes at the next multiple of 32,768, where a header is
      // due again.
      if ((type === 0 && length === 0) || length > block.left()) break;
      yield { type, data: block.take(length) };
    }
  }
}

/** Never throws. */
export function readLog(log: Buffer, budget: Budget): StoredRecord[] {
  const records: StoredRecord[] = [];
  let pending: Buffer[] | null = null;
  // A record too long for one block comes as first, middle and last. A new first discards an
  // unfinished one, and a middle or last without a first is dropped.
  for (const { type, data } of fragmentsOf(log)) {
    if (budget.entries === 0) break;
    if (type === LOG.full) readBatch(data, budget, records);
    if (type === LOG.first) pending = [data];
    if (type === LOG.middle) pending?.push(data);
    if (type !== LOG.last || !pending) continue;
    readBatch(Buffer.concat([...pending, data]), budget, records);
    pending = null;
  }
  return records;
}

/**
 * The order of the two properties matters, since each varint call moves the cursor on.
 */
const handleAt = (cursor: Cursor) => ({ offset: cursor.varint(), size: cursor.varint() });

function blockAt(table: Buffer, { offset, size }: { offset: number; size: number }, budget: Budget): Buffer {
  // After the stored bytes come five more: one for the compression, read below, and four of
  // checksum.
  if (offset + size + TABLE.trailerBytes > table.length) throw new Error('a block lies outside its table');
  const [stored, compression] = [table.subarray(offset, offset + size), table[offset + size]];
  if (compression === TABLE.snappy) return unsnappy(stored, budget);
  if (compression !== TABLE.plain) throw new Error('a block’s compression is unknown');
  // Or an index that names one large block from many starting points would have it read each time.
  spend(budget, 'bytes', size);
  return stored;
}

function* entriesOf(block: Buffer, budget: Budget): Generator<{ key: Buffer; value: Buffer }> {
  // A block ends with its restart points, four bytes each, and their count. With 100 bytes and 2
  // points, the entries end at 100 - 4 - 8 = 88.
  const end = block.length - 4 - 4 * block.readUInt32LE(block.length - 4);
  if (end < 0) throw new Error('a block has too many restart points');
  const entries = cursorOver(block.subarray(0, end));
  let key = Buffer.alloc(0);
  while (entries.left() > 0) {
    spend(budget, 'entries', 1);
    const [shared, own, valueLength] = [entries.varint(), entries.varint(), entries.varint()];
    if (shared > key.length) throw new Error('a key shares more than there is');
    // Three bytes can repeat a key of any length, so that counts as output too.
    spend(budget, 'bytes', shared);
    // A key stores only what differs from the one before: after "abcd", 2 shared bytes and "x"
    // give "abx". The first key has nothing to share.
    key = Buffer.concat([key.subarray(0, shared), entries.take(own)]);
    yield { key, value: entries.take(valueLength) };
  }
}

/** Throws on anything damaged. */
export function readTable(table: Buffer, budget: Budget): StoredRecord[] {
  if (table.length < TABLE.footerBytes || table.readBigUInt64LE(table.length - 8) !== TABLE.magic)
    throw new Error('no table');
  const footer = cursorOver(table.subarray(-TABLE.footerBytes));
  // The first handle is not used, but must be read to find where the second begins.
  const [, index] = [handleAt(footer), handleAt(footer)];
  const handles = [...entriesOf(blockAt(table, index, budget), budget)].map(({ value }) => handleAt(cursorOver(value)));

  const records: StoredRecord[] = [];
  // Keyed by offset, so a block that the index names repeatedly is read once.
  for (const handle of new Map(handles.map((handle) => [handle.offset, handle])).values()) {
    for (const { key, value } of entriesOf(blockAt(table, handle, budget), budget)) {
      if (key.length < 8) continue;
      // The last eight bytes of a key hold the sequence number above one byte of tag: 1281 is 5 *
      // 256 + 1, so record 5 with a value.
      const tail = key.readBigUInt64LE(key.length - 8);
      records.push({
        seq: tail >> 8n,
        key: key.subarray(0, -8),
        value: Number(tail & 255n) === TAG.value ? value : null,
      });
    }
  }
  return records;
}
