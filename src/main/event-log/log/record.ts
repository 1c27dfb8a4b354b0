// One entry of the event log. Its identity is the hash of its canonical text, and its file's name carries that hash.

import { hash } from 'node:crypto';
import {
  fieldsOf,
  integerOrNull,
  isOneOf,
  isRecord,
  type PlainRecord,
  parseJson,
  textOrNull,
} from '../../../shared/plain.ts';
import type { Edge } from '../../../shared/requests/versions.ts';
import { canonicalJson } from '../../kit/canonical-json.ts';
import { type RefusedStore, refused } from '../store-files.ts';

export const TYPES = [
  'version',
  'placement',
  'merge',
  'unmerge',
  'split',
  'tombstone',
  'device.hello',
  'folder.create',
] as const;

export type RecordType = (typeof TYPES)[number];

/**
 * missingField demands the fields named here, and bodyOf copies only these, plus edges where the
 * type takes them, into the hashed body. Adding or removing a name changes what records of that
 * type must hold or hash to, so files stored under the old list would be refused.
 */
export const SUBJECT_FIELDS: Record<RecordType, readonly string[]> = {
  version: ['lineage_id', 'version_id', 'parent_version_id', 'seq', 'content_sha256'],
  placement: ['lineage_id', 'folder', 'stem'],
  merge: ['keeper_lineage', 'consumed_lineage'],
  unmerge: ['merge_record'],
  split: ['source_lineage', 'version_id', 'new_lineage_id'],
  tombstone: ['target_kind', 'target_id'],
  'device.hello': ['device_id', 'app_version'],
  'folder.create': ['folder'],
};

const TYPES_WITH_EDGES: readonly RecordType[] = ['merge', 'unmerge', 'split'];
const MAX_EDGES = 100_000;

export interface RecordSpec {
  type: RecordType;
  subject: PlainRecord;
}

export interface RecordBody extends RecordSpec {
  v: 1;
  device_id: string;
  lc: number;
  at: string | null;
}

export interface EngineRecord {
  hash: string;
  name: string;
  body: RecordBody;
}

/**
 * Leaves out `at` because parseStored hands on the stored value unchecked, so it need not be a
 * string or null.
 */
export type ParsedRecord = Omit<RecordBody, 'at'> & { hash: string };

export const takesEdges = (type: RecordType): boolean => TYPES_WITH_EDGES.includes(type);

/**
 * Whatever integerOrNull turns into null becomes -1 and fails, while 0 passes.
 */
export const isClockValue = (value: unknown): value is number => (integerOrNull(value) ?? -1) >= 0;

export const hashRecord = (body: unknown): string => hash('sha256', canonicalJson(body));

/**
 * An absent parent counts as null, but one that textOrNull changes makes the edge malformed, so
 * that it does not quietly lose its parent. A missing seq becomes 0 and fails, as the lowest
 * allowed is 1.
 */
function edgeOrNull(given: unknown): Edge | null {
  const { version_id, parent_version_id: parent = null, seq } = fieldsOf<Edge>(given);
  const [id, parentId, number] = [textOrNull(version_id), textOrNull(parent), integerOrNull(seq) ?? 0];
  return id !== null && parent === parentId && number >= 1
    ? { version_id: id, parent_version_id: parentId, seq: number }
    : null;
}

/** Null as soon as one of them is malformed. */
export function normalizeEdges(edges: unknown): Edge[] | null {
  if (!Array.isArray(edges) || edges.length > MAX_EDGES) return null;
  // Array.from also visits the holes of a sparse array, which map and every would both skip, so a
  // hole becomes null and the whole list is refused.
  const normalized = Array.from(edges, edgeOrNull);
  return normalized.every((edge) => edge !== null) ? normalized : null;
}

/**
 * Only undefined counts as missing: a version whose parent_version_id is null passes.
 */
const missingField = ({ type, subject }: RecordSpec) =>
  SUBJECT_FIELDS[type].find((field) => subject[field] === undefined);

/** Null when the edges are malformed. Nothing else of the subject belongs to the record. */
function bodyOf({ type, subject }: RecordSpec, device_id: string, lc: number, at: unknown): RecordBody | null {
  const own = Object.fromEntries(SUBJECT_FIELDS[type].map((field) => [field, subject[field]]));
  // Absent edges stay absent and the body stands. Malformed ones become null, and that null makes
  // the whole body null.
  if (takesEdges(type) && subject.edges !== undefined) own.edges = normalizeEdges(subject.edges);
  return own.edges === null
    ? null
    : { v: 1, type, device_id, lc, at: typeof at === 'string' ? at : null, subject: own };
}

export function makeRecord(given: {
  type: string;
  subject?: PlainRecord;
  device_id: string;
  lc: number;
  at?: unknown;
}): EngineRecord {
  const { type, subject = {}, device_id, lc, at } = given;
  if (!isOneOf(TYPES, type)) throw new Error(`Unknown record type: ${type}`);
  if (!device_id) throw new Error('A record needs a device_id');
  if (!isClockValue(lc)) throw new Error('A record needs a non-negative integer lc');
  const missing = missingField({ type, subject });
  if (missing) throw new Error(`Record ${type} is missing subject field "${missing}"`);
  const body = bodyOf({ type, subject }, device_id, lc, at);
  if (!body) throw new Error(`Record ${type} has a malformed "edges"`);
  const digest = hashRecord(body);
  // The padding lets names sort by lc as text: 42 gives 000000000042, which comes before
  // 000000000100. An lc of more than 12 digits is not cut, and the order then no longer holds.
  return { hash: digest, name: `${String(lc).padStart(12, '0')}-${digest}.json`, body };
}

/**
 * Rebuilds the body with bodyOf, as makeRecord does, and hashes that, so the layout of the file's
 * text does not affect the digest. The first check that fails names the refusal.
 */
function parseStored(name: string, stored: PlainRecord): { ok: true; record: ParsedRecord } | RefusedStore {
  const { v, type, lc, at, subject } = stored;
  const device_id = textOrNull(stored.device_id);
  if (Object.hasOwn(stored, 'hash')) return refused('body-carries-hash');
  if (v !== 1) return refused('unsupported-version');
  if (!isOneOf(TYPES, type)) return refused('unknown-type');
  if (device_id === null) return refused('no-device');
  if (!isClockValue(lc)) return refused('bad-lc');
  if (!isRecord(subject)) return refused('no-subject');
  const missing = missingField({ type, subject });
  if (missing) return refused(`missing-subject-field:${missing}`);

  const body = bodyOf({ type, subject }, device_id, lc, at);
  const edges = body?.subject.edges;
  // The record hands on the stored subject, not the normalized one, so both edge lists must
  // already agree. An edge without parent_version_id gains a null one in normalizing and is
  // refused here, though makeRecord takes it and writes the null.
  if (!body || (edges && canonicalJson(edges) !== canonicalJson(subject.edges))) return refused('bad-edges');
  const digest = hashRecord(body);
  // From 000000000042-abc.json this leaves abc to compare. A name that leaves nothing is not held
  // against the digest.
  const claimed = name.replace(/^\d+-/, '').replace(/\.json$/, '');
  if (claimed !== '' && claimed !== digest) return refused('hash-mismatch');
  return { ok: true, record: { ...stored, v, type, device_id, lc, subject, hash: digest } };
}

/** Never throws. */
export function parseRecord(name: string, text: string): { ok: true; record: ParsedRecord } | RefusedStore {
  const stored = parseJson(text);
  if (stored === undefined) return refused('unparseable');
  if (typeof stored !== 'object' || stored === null) return refused('not-an-object');
  try {
    return parseStored(name, fieldsOf(stored));
  } catch {
    // Nested more deeply than the stack allows.
    return refused('unparseable');
  }
}
