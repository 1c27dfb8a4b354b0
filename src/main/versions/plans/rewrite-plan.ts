// Most operations on versions change several files. All of it is first written down as a plan on this computer,
// so that work which was cut off is finished or taken back, and never stays half done.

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
import { textsOf } from '../../documents/working/baseline.ts';
import { namesIn, readRecord } from '../../documents/working/working-manifest.ts';
import { isLexicallyUnderRoots, realPathOrNull } from '../../kit/path-confine.ts';
import { writeFileSafely } from '../../kit/write-file.ts';
import { isValidDocId } from '../../packages/ids.ts';
import type { SeenPackage } from '../../packages/package-reader.ts';
import type { Source } from '../../packages/package-writer.ts';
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
  updatedAt: string;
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
  /** The current version comes last: once that is written, the plan is only ever finished. */
  rewrites: Rewrite[];
  /** What is told of it when it has been carried out. */
  news?: News[];
  /** It is being taken back. */
  givenUp?: true;
  /** The file of an SOP whose versions follow it into the Trash. Whoever has it back, or never lost it, keeps them. */
  deletedSop?: string;
}

const NEWS = ['lineage-merged', 'lineage-unmerged', 'prior-deleted', 'tip-deleted', 'version-split'] as const;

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
    updatedAt: textOr(manifest.updated_at),
    set: only(set),
    unset: names.filter((name) => !(name in set)),
    was: only(manifest),
  };
}

export const isChanged = ({ set, unset }: Rewrite): boolean => Object.keys(set).length + unset.length > 0;

/** To lay over the version's manifest. */
export const newFields = ({ set, unset }: Rewrite): StoredManifest => ({
  ...set,
  ...Object.fromEntries(unset.map((name) => [name, undefined])),
});

function readSource(stored: unknown, roots: string[]): Source | null {
  const { file, signature } = fieldsOf<Source>(stored);
  const { mtimeMs, size } = fieldsOf<StatSignature>(signature);
  if (typeof file !== 'string' || !isLexicallyUnderRoots(file, roots)) return null;
  return { file, signature: { mtimeMs: finiteOrNull(mtimeMs) ?? 0, size: finiteOrNull(size) ?? 0 } };
}

function readRewrite(stored: unknown, roots: string[]): Rewrite | null {
  const { id, from, to, over, rev, updatedAt, set, unset, was } = fieldsOf<Rewrite>(stored);
  const [source, replaced] = [readSource(from, roots), readSource(over, roots)];
  const isPlace = to === null || (typeof to === 'string' && isLexicallyUnderRoots(to, roots));
  if (!isValidDocId(id) || !source || !isPlace || !isRecord(set) || !isRecord(was)) return null;
  return {
    id,
    from: source,
    to,
    ...(replaced && { over: replaced }),
    rev: integerOrNull(rev) ?? 0,
    updatedAt: textOr(updatedAt),
    set,
    unset: textsOf(unset),
    was,
  };
}

function readNews(stored: unknown): News[] {
  const { event, payload } = fieldsOf<News>(stored);
  return isOneOf(NEWS, event) && isRecord(payload) ? [{ event, payload }] : [];
}

export function planFolder({ root, files, clock }: Store, userDataDir: string) {
  const folder = path.join(userDataDir, 'lineage-plans');
  const fileOf = ({ lineageIds }: RewritePlan) => path.join(folder, `${lineageIds.join('+')}.json`);

  /** Null for a plan of another library, and for one that is not whole. */
  async function read(name: string): Promise<RewritePlan | null> {
    const stored = fieldsOf<RewritePlan>(await readRecord(path.join(folder, name), files));
    const realRoot = realPathOrNull(root);
    if (stored.root !== root || realRoot === null) return null;
    const rewrites = listOf(stored.rewrites).flatMap((one) => readRewrite(one, [root, realRoot]) ?? []);
    const isWhole = rewrites.length > 0 && rewrites.length === listOf(stored.rewrites).length;
    const lineageIds = listOf(stored.lineageIds).filter(isValidDocId);
    const news = listOf(stored.news).flatMap(readNews);
    const givenUp = stored.givenUp === true && { givenUp: true as const };
    const deletedSop = textOr(stored.deletedSop) || undefined;
    return isWhole ? { root, lineageIds, rewrites, news, ...givenUp, deletedSop } : null;
  }

  return {
    async keep(plan: RewritePlan): Promise<void> {
      await files.mkdir(folder, { recursive: true });
      await writeFileSafely(fileOf(plan), JSON.stringify(plan), { files, clock });
    },
    drop: (plan: RewritePlan): Promise<void> => files.rm(fileOf(plan), { force: true }).catch(() => {}),
    reread: (plan: RewritePlan) => read(path.basename(fileOf(plan))),
    async left(): Promise<RewritePlan[]> {
      const names = (await namesIn(folder, files)).filter((name) => name.endsWith('.json'));
      return (await Promise.all(names.map(read))).flatMap((plan) => plan ?? []);
    },
  };
}
