// Writes small ONNX models, so that tests run the real inference runtime without a real model.
// The numbers are the field numbers of ONNX's protocol buffers.

const ELEMENT_TYPES = { float: 1, int64: 7, bool: 9 };
type ElementType = keyof typeof ELEMENT_TYPES;

/**
 * Writes seven bits at a time, lowest first, with the high bit set on all but the last byte: 300
 * becomes 172, 2. A negative number is taken as unsigned 64 bits and fills ten bytes. A fraction
 * makes BigInt throw.
 */
function varint(number: number): Buffer {
  const groups = [];
  let rest = BigInt.asUintN(64, BigInt(number));
  for (; rest > 127n; rest >>= 7n) groups.push(Number(rest & 127n) | 128);
  return Buffer.from([...groups, Number(rest)]);
}

const int = (field: number, number: number) => Buffer.concat([varint(field << 3), varint(number)]);

/**
 * Nested messages use this too, so their content must be complete before its length in bytes is
 * written in front.
 */
function bytes(field: number, ...parts: (string | Uint8Array)[]): Buffer {
  const content = Buffer.concat(parts.map((part) => (typeof part === 'string' ? Buffer.from(part) : part)));
  return Buffer.concat([varint((field << 3) | 2), varint(content.length), content]);
}

/**
 * The type must match the field that holds the value: 7 for a list of integers, 2 for a single
 * one.
 */
function attribute([name, given]: [string, number | number[]]): Buffer {
  const content = Array.isArray(given) ? [...given.map((one) => int(8, one)), int(20, 7)] : [int(3, given), int(20, 2)];
  return bytes(5, bytes(1, name), ...content);
}

/**
 * Without dims the values form a vector. They are stored raw, eight bytes for an int64 and four
 * for a float.
 */
export function tensor(name: string, type: 'float' | 'int64', values: ArrayLike<number>, dims = [values.length]) {
  const data = type === 'float' ? Float32Array.from(values) : BigInt64Array.from(Array.from(values, BigInt));
  const shape = dims.map((size) => int(1, size));
  return Buffer.concat([...shape, int(2, ELEMENT_TYPES[type]), bytes(8, name), bytes(9, new Uint8Array(data.buffer))]);
}

export function node(op: string, inputs: string[], output: string, attributes: Record<string, number | number[]> = {}) {
  const ends = [...inputs.map((input) => bytes(1, input)), bytes(2, output)];
  return Buffer.concat([...ends, bytes(4, op), ...Object.entries(attributes).map(attribute)]);
}

/** An input or output. A dimension that is a name may have any size. */
export function value(name: string, type: ElementType, dims: (number | string)[]): Buffer {
  const shape = dims.map((size) => bytes(1, typeof size === 'number' ? int(1, size) : bytes(2, size)));
  return Buffer.concat([bytes(1, name), bytes(2, bytes(1, int(1, ELEMENT_TYPES[type]), bytes(2, ...shape)))]);
}

export function model(graph: Record<'nodes' | 'tensors' | 'inputs' | 'outputs', Buffer[]>): Buffer {
  // A repeated field is written as one entry after another, each with its own tag and length.
  const all = (field: number, parts: Buffer[]) => Buffer.concat(parts.map((part) => bytes(field, part)));
  const { nodes, tensors, inputs, outputs } = graph;
  const content = bytes(7, all(1, nodes), bytes(2, 'made'), all(5, tensors), all(11, inputs), all(12, outputs));
  // Up to operator set 17 ReduceMax takes its axes as an attribute, as the speech model's nodes
  // give them; from 18 on they are an input.
  return Buffer.concat([int(1, 8), content, bytes(8, bytes(1, ''), int(2, 17))]);
}
