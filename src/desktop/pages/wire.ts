// How values cross between the main process and a page; this file runs on both sides.
// A value travels as JSON, with marks for what JSON cannot say and its byte arrays beside it.

export interface Packed {
  json: string;
  bytes: Uint8Array<ArrayBuffer>[];
}

/** Past this length a text is quicker as a parcel (an HTTP body) than inside a DevTools message. */
const LONGEST_INLINE = 100_000;
const MARK = '\u0000';

export function pack(value: unknown): Packed {
  const bytes: Packed['bytes'] = [];
  function marked(item: unknown): unknown {
    if (typeof item === 'string') return item.startsWith(MARK) ? `${MARK}t${item}` : item;
    if (typeof item === 'number') return Number.isFinite(item) ? item : `${MARK}n${item}`;
    if (item === undefined) return `${MARK}u`;
    if (item === null || typeof item === 'boolean') return item;
    if (Array.isArray(item)) return Array.from(item, marked);
    if (item instanceof ArrayBuffer) return marked(new Uint8Array(item));
    if (ArrayBuffer.isView(item)) return `${MARK}b${bytes.push(bytesOf(item)) - 1}`;
    if (item instanceof Date) return item.toJSON();
    const kind = Object.prototype.toString.call(item);
    if (kind !== '[object Object]') throw new TypeError(`Only plain data can cross the bridge, not ${kind}.`);
    const record: Record<string, unknown> = { ...item };
    for (const key of Object.keys(record)) record[key] = marked(record[key]);
    return record;
  }
  return { json: JSON.stringify(marked(value)), bytes };
}

/** Shared memory cannot be sent as it is, so it alone is copied. */
function bytesOf({ buffer, byteOffset, byteLength }: ArrayBufferView): Uint8Array<ArrayBuffer> {
  if (buffer instanceof ArrayBuffer) return new Uint8Array(buffer, byteOffset, byteLength);
  return new Uint8Array(buffer, byteOffset, byteLength).slice();
}

export function unpack({ json, bytes }: Packed): unknown {
  function restored(item: unknown): unknown {
    if (typeof item === 'object' && item !== null) {
      for (const [key, inner] of Object.entries(item)) Reflect.set(item, key, restored(inner));
    }
    if (typeof item !== 'string' || !item.startsWith(MARK)) return item;
    const rest = item.slice(2);
    if (item[1] === 't') return rest;
    if (item[1] === 'n') return Number(rest);
    return item[1] === 'b' ? bytes[Number(rest)] : undefined;
  }
  const value: unknown = JSON.parse(json);
  return json.includes('"\\u0000') ? restored(value) : value;
}

export function needsParcel({ json, bytes }: Packed): boolean {
  return bytes.length > 0 || json.length > LONGEST_INLINE;
}

/** A parcel is a line that lists the sizes of its pieces, then the JSON, then each byte array. */
export function parcelPieces({ json, bytes }: Packed): Packed['bytes'] {
  const encoder = new TextEncoder();
  const pieces = [encoder.encode(json), ...bytes];
  return [encoder.encode(`${pieces.map((piece) => piece.length).join()}\n`), ...pieces];
}

export function openParcel(parcel: Uint8Array): Packed {
  const decoder = new TextDecoder();
  let end = parcel.indexOf(10) + 1;
  const sizes = decoder.decode(parcel.subarray(0, end)).split(',').map(Number);
  const [json, ...bytes] = sizes.map((size) => {
    end += size;
    return parcel.subarray(end - size, end);
  });
  if (end !== parcel.length) throw new Error('A message arrived incomplete.');
  // Copies, so that each array is a plain one that owns its whole buffer.
  return { json: decoder.decode(json), bytes: bytes.map((piece) => new Uint8Array(piece)) };
}
