// A merge or an unmerge rewrites many files. All of it is first written down as a plan on this computer,
// so that work which was cut off can be finished.

import path from 'node:path';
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
  /** Its file afterwards. When that is another, the old one is removed in the end. */
  to: string;
  /** As they were when the plan was made. A stamp raises the first, a save the second. */
  rev: number;
  updatedAt: string;
  set: PlainRecord;
  unset: string[];
}

export interface RewritePlan {
  root: string;
  /** The merged lineage, and the one that joins or leaves it. */
  lineageIds: string[];
  /** The current version comes last. */
  rewrites: Rewrite[];
  /** What is told of it when it has been carried out. */
  news?: { event: (typeof NEWS)[number]; payload: PlainRecord };
}

const NEWS = ['lineage-merged', 'lineage-unmerged'] as const;

export const revOf = (manifest: StoredManifest): number => integerOrNull(manifest.manifest_rev) ?? 0;

export function rewriteOf({ file, signature, manifest }: SeenPackage, to: string, fields: StoredManifest): Rewrite {
  return {
    id: textOr(manifest.id),
    from: { file, signature },
    to,
    rev: revOf(manifest),
    updatedAt: textOr(manifest.updated_at),
    // As they will be read back, for that is how a stamp that has been made is recognised.
    set: JSON.parse(JSON.stringify(fields)),
    unset: Object.keys(fields).filter((name) => fields[name] === undefined),
  };
}

function readRewrite(stored: unknown, roots: string[]): Rewrite | null {
  const { id, from, to, rev, updatedAt, set, unset } = fieldsOf<Rewrite>(stored);
  const { file, signature } = fieldsOf<Source>(from);
  const { mtimeMs, size } = fieldsOf<StatSignature>(signature);
  const isInLibrary = (given: unknown): given is string =>
    typeof given === 'string' && isLexicallyUnderRoots(given, roots);
  if (!isValidDocId(id) || !isInLibrary(file) || !isInLibrary(to) || !isRecord(set)) return null;
  const source = { file, signature: { mtimeMs: finiteOrNull(mtimeMs) ?? 0, size: finiteOrNull(size) ?? 0 } };
  return {
    id,
    from: source,
    to,
    rev: integerOrNull(rev) ?? 0,
    updatedAt: textOr(updatedAt),
    set,
    unset: textsOf(unset),
  };
}

function readNews(stored: unknown): Pick<RewritePlan, 'news'> {
  const { event, payload } = fieldsOf<NonNullable<RewritePlan['news']>>(stored);
  return isOneOf(NEWS, event) && isRecord(payload) ? { news: { event, payload } } : {};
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
    return isWhole ? { root, lineageIds, rewrites, ...readNews(stored.news) } : null;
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
