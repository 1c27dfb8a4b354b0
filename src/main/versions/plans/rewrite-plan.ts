// Most operations on versions change several files. All of it is first written down as a plan on this computer, and so
// is each file right before it is written. Work that was cut off is then taken back whole, and never stays half done.

import { randomUUID } from 'node:crypto';
import path from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import type { StoredManifest } from '../../../shared/manifest.ts';
import {
  fieldsOf,
  finiteOrNull,
  integerOrNull,
  isOneOf,
  isRecord,
  listOf,
  type PlainRecord,
  textOr,
} from '../../../shared/plain.ts';
import { textsOfManifest } from '../../documents/working/baseline.ts';
import { namesIn } from '../../documents/working/working-manifest.ts';
import { isLexicallyUnderRoots, realPathOrNull } from '../../kit/path-confine.ts';
import { writeFileSafely } from '../../kit/write-file.ts';
import { isValidDocId } from '../../packages/ids.ts';
import type { SeenPackage } from '../../packages/package-reader.ts';
import type { Source, WrittenPackage } from '../../packages/package-writer.ts';
import type { StatSignature } from '../../storage/cloud/package-integrity.ts';
import type { Store } from '../store.ts';

/** What becomes of one version. */
export interface Rewrite {
  id: string;
  from: Source;
  /** Its file afterwards. When that is another, the old one is removed in the end. Null: it goes to the Trash. */
  to: string | null;
  /** The file of another version, whose place it takes. */
  over?: Source;
  /** As it was when the plan was made. A stamp raises it, a save does not. */
  rev: number;
  /** The fields that change, those that go, and what both were; one that is new is not in `was`. */
  set: PlainRecord;
  unset: string[];
  was: PlainRecord;
}

interface News {
  event: (typeof NEWS)[number];
  payload: PlainRecord;
}

export interface RewritePlan {
  root: string;
  /** The lineage that is changed, and the one that joins or leaves it. */
  lineageIds: string[];
  /** The current version comes last: until that is written nobody sees a trace of the plan. */
  rewrites: Rewrite[];
  /** Copies of a version that is deleted. Each goes to the Trash once all else has been carried out. */
  leftovers?: Source[];
  /** What is told of it when it has been carried out. */
  news?: News[];
  /** The file of an SOP whose versions follow it into the Trash. Whoever has it back, or never lost it, keeps them. */
  deletedSop?: string;
}

/** A plan as it is written down, with how far it has come. */
export interface KeptPlan extends RewritePlan {
  name: string;
  written: WrittenPackage[];
  /** All of it has been carried out and told. Only old files may be left. */
  isDone: boolean;
}

const NEWS = ['lineage-merged', 'lineage-unmerged', 'prior-deleted', 'tip-deleted', 'version-split'] as const;
const DONE = { isDone: true };

export const revOf = (manifest: StoredManifest): number => integerOrNull(manifest.manifest_rev) ?? 0;

/** As they will be read back, for that is how a stamp that has been made is recognised. */
const asStored = (fields: StoredManifest): PlainRecord => JSON.parse(JSON.stringify(fields));

/** Fields that would stay as they are take no part. */
export function rewriteOf(
  { file, signature, manifest }: SeenPackage,
  to: string | null,
  fields: StoredManifest = {},
  over?: Source,
): Rewrite {
  const set = asStored(fields);
  const names = Object.keys(fields).filter((name) => !isDeepStrictEqual(set[name], manifest[name]));
  const only = (record: PlainRecord) =>
    Object.fromEntries(names.filter((name) => name in record).map((name) => [name, record[name]]));
  return {
    id: textOr(manifest.id),
    from: { file, signature },
    to,
    ...(over && { over: { file: over.file, signature: over.signature } }),
    rev: revOf(manifest),
    set: only(set),
    unset: names.filter((name) => !(name in set)),
    was: only(manifest),
  };
}

/** To lay over the version's manifest. */
export const newFields = ({ set, unset }: Rewrite): StoredManifest => ({
  ...set,
  ...Object.fromEntries(unset.map((name) => [name, undefined])),
});

/** The same fields as they were before. */
export const formerFields = (rewrite: Rewrite): StoredManifest =>
  Object.fromEntries(Object.keys(newFields(rewrite)).map((name) => [name, rewrite.was[name]]));

function readSource(stored: unknown, roots: string[]): Source | null {
  const { file, signature } = fieldsOf<Source>(stored);
  const { mtimeMs, size } = fieldsOf<StatSignature>(signature);
  if (typeof file !== 'string' || !isLexicallyUnderRoots(file, roots)) return null;
  return { file, signature: { mtimeMs: finiteOrNull(mtimeMs) ?? 0, size: finiteOrNull(size) ?? 0 } };
}

function readWritten(stored: unknown, roots: string[]): WrittenPackage[] {
  const { of, isNew } = fieldsOf<WrittenPackage>(stored);
  const source = readSource(stored, roots);
  return source ? [{ ...source, of: readSource(of, roots), isNew: isNew === true }] : [];
}

function readRewrite(stored: unknown, roots: string[]): Rewrite | null {
  const { id, from, to, over, rev, set, unset, was } = fieldsOf<Rewrite>(stored);
  const [source, replaced] = [readSource(from, roots), readSource(over, roots)];
  const isPlace = to === null || (typeof to === 'string' && isLexicallyUnderRoots(to, roots));
  if (!isValidDocId(id) || !source || !isPlace || !isRecord(set) || !isRecord(was)) return null;
  return {
    id,
    from: source,
    to,
    ...(replaced && { over: replaced }),
    rev: integerOrNull(rev) ?? 0,
    set,
    unset: textsOfManifest(unset),
    was,
  };
}

function readNews(stored: unknown): News[] {
  const { event, payload } = fieldsOf<News>(stored);
  return isOneOf(NEWS, event) && isRecord(payload) ? [{ event, payload }] : [];
}

/** A line that was cut off says nothing. */
function recordIn(line: string): PlainRecord {
  try {
    return fieldsOf(JSON.parse(line));
  } catch {
    return {};
  }
}

export function planFolder({ root, files, clock }: Store, userDataDir: string) {
  const folder = path.join(userDataDir, 'lineage-plans');

  /** Null for a plan of another library, and for one that is not whole. */
  async function read(name: string): Promise<KeptPlan | null> {
    const text = await files.readFile(path.join(folder, name), 'utf8').catch(() => '');
    const [first, ...notes] = text.split('\n').map(recordIn);
    const stored = fieldsOf<RewritePlan>(first);
    const realRoot = realPathOrNull(root);
    if (stored.root !== root || realRoot === null) return null;
    const roots = [root, realRoot];
    const rewrites = listOf(stored.rewrites).flatMap((one) => readRewrite(one, roots) ?? []);
    if (rewrites.length === 0 || rewrites.length < listOf(stored.rewrites).length) return null;
    return {
      name,
      root,
      rewrites,
      lineageIds: listOf(stored.lineageIds).filter(isValidDocId),
      leftovers: listOf(stored.leftovers).flatMap((one) => readSource(one, roots) ?? []),
      news: listOf(stored.news).flatMap(readNews),
      deletedSop: textOr(stored.deletedSop) || undefined,
      written: notes.flatMap((note) => readWritten(note, roots)),
      isDone: notes.some((note) => note.isDone === true),
    };
  }

  /** Waits for the disk: what is written next must not outlive this note. */
  const append = (name: string, note: WrittenPackage | typeof DONE): Promise<void> =>
    files.appendFile(path.join(folder, name), `\n${JSON.stringify(note)}`, { flush: true });

  return {
    async keep(plan: RewritePlan): Promise<KeptPlan> {
      const name = `${plan.lineageIds.join('+')}.${randomUUID().slice(0, 8)}.json`;
      await files.mkdir(folder, { recursive: true });
      await writeFileSafely(path.join(folder, name), JSON.stringify(plan), { files, clock });
      return { ...plan, name, written: [], isDone: false };
    },
    note: ({ name }: KeptPlan, written: WrittenPackage) => append(name, written),
    noteDone: ({ name }: KeptPlan) => append(name, DONE),
    drop: ({ name }: KeptPlan): Promise<void> => files.rm(path.join(folder, name), { force: true }).catch(() => {}),
    reread: ({ name }: KeptPlan) => read(name),
    async left(): Promise<KeptPlan[]> {
      const names = (await namesIn(folder, files)).filter((name) => name.endsWith('.json'));
      return (await Promise.all(names.map(read))).flatMap((plan) => plan ?? []);
    },
  };
}
