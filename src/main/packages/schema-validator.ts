// Checks a value against the few JSON Schema keywords that the manifest's schema uses. It runs inside every
// save, so unlike a general validator it has nothing to compile first, and it stops after fifty findings.

import { isRecord, type PlainRecord } from '../../shared/plain.ts';

export interface SchemaNode {
  $ref?: string;
  type?: string | string[];
  enum?: unknown[];
  pattern?: string;
  format?: string;
  minimum?: number;
  maxLength?: number;
  minItems?: number;
  maxItems?: number;
  items?: SchemaNode;
  properties?: Record<string, SchemaNode>;
  required?: string[];
  /** Report the properties that the node does not name; they are never a violation. */
  'x-report-unknown'?: boolean;
}

export interface Validation {
  violations: { path: string; keyword: string }[];
  unknown: string[];
  /**
   * Set when a value was skipped because the limit had been reached; the two lists then describe
   * only part of the value.
   */
  truncated: boolean;
}

/**
 * Counts violations and unknown keys together. The limit is tested when a value is entered, so the
 * missing keys of a single record can still take the count past it.
 */
const MAX_ISSUES = 50;
/** Other keys may be somebody's text, which has no place in a log. */
const PLAIN_KEY = /^[A-Za-z_]\w{0,63}$/;

/**
 * An integer is judged by value, so 2.0 passes and 2.5 does not. The types not named here fall
 * through to `typeof`, which fits 'string', 'number' and 'boolean'.
 */
function hasType(value: unknown, type: string): boolean {
  if (type === 'null') return value === null;
  if (type === 'array') return Array.isArray(value);
  if (type === 'object') return isRecord(value);
  return type === 'integer' ? Number.isInteger(value) : typeof value === type;
}

export function createValidator(
  definitions: Record<string, SchemaNode>,
  formats: Record<string, (text: string) => boolean>,
) {
  // The definition takes the node's place whole, so keywords written beside a `$ref` have no
  // effect. An unknown name throws instead of passing the value unchecked, but only once a value
  // reaches that node.
  function resolve(node: SchemaNode): SchemaNode {
    if (node.$ref === undefined) return node;
    const named = definitions[node.$ref.replace('#/$defs/', '')];
    if (!named) throw new Error(`unsupported $ref ${node.$ref}`);
    return named;
  }

  function* textFaults(text: string, { maxLength, pattern, format }: SchemaNode) {
    if (maxLength !== undefined && text.length > maxLength) yield 'maxLength';
    // The pattern is not anchored: a match anywhere in the text is enough unless the schema writes
    // ^ and $.
    if (pattern !== undefined && !new RegExp(pattern, 'u').test(text)) yield 'pattern';
    if (format === undefined) return;
    const passes = formats[format];
    if (!passes) throw new Error(`unsupported format ${format}`);
    if (!passes(text)) yield `format:${format}`;
  }

  function* ownFaults(value: unknown, node: SchemaNode) {
    if (node.enum && !node.enum.includes(value)) yield 'enum';
    if (typeof value === 'string') yield* textFaults(value, node);
    if (typeof value === 'number' && node.minimum !== undefined && value < node.minimum) yield 'minimum';
    if (Array.isArray(value) && value.length < (node.minItems ?? 0)) yield 'minItems';
    // Without `maxItems` the length is compared with itself, which never exceeds.
    if (Array.isArray(value) && value.length > (node.maxItems ?? value.length)) yield 'maxItems';
  }

  function checkFields(record: PlainRecord, node: SchemaNode, path: string, found: Validation): void {
    const { required = [], properties = {} } = node;
    for (const key of required) {
      // A key that holds undefined counts as absent, here and in the loop below, whereas null
      // counts as present.
      if (record[key] === undefined) found.violations.push({ path: `${path}/${key}`, keyword: 'required' });
    }
    for (const [key, value] of Object.entries(record)) {
      if (value === undefined) continue;
      // A plain lookup would find inherited members for keys such as 'constructor' and take them
      // for schema nodes.
      const named = Object.hasOwn(properties, key) ? properties[key] : undefined;
      if (named) check(value, named, `${path}/${key}`, found);
      else if (node['x-report-unknown']) found.unknown.push(`${path}/${PLAIN_KEY.test(key) ? key : '<key>'}`);
    }
  }

  function check(value: unknown, given: SchemaNode, path: string, found: Validation): void {
    found.truncated ||= found.violations.length + found.unknown.length >= MAX_ISSUES;
    if (found.truncated) return;
    const node = resolve(given);
    // `type` may be one name or a list, and one match suffices. After a mismatch the other
    // keywords and the children are skipped, since they would only repeat the same mistake.
    if (node.type && ![node.type].flat().some((type) => hasType(value, type))) {
      found.violations.push({ path: path || '/', keyword: 'type' });
      return;
    }
    for (const keyword of ownFaults(value, node)) found.violations.push({ path, keyword });
    if (Array.isArray(value) && node.items) {
      for (const [index, item] of value.entries()) check(item, node.items, `${path}/${index}`, found);
    }
    if (isRecord(value) && node.properties) checkFields(value, node, path, found);
  }

  // Each call collects into its own result, so one validator serves many values. `path` is put
  // before every reported location.
  return function validate(value: unknown, node: SchemaNode, path = ''): Validation {
    const found: Validation = { violations: [], unknown: [], truncated: false };
    check(value, node, path, found);
    return found;
  };
}
