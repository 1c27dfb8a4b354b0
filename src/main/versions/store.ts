// What every operation on versions stands on: the library's files, and refusals that carry a code beside their sentence.
// The operations take no lock. Whoever calls one that writes holds the lock of its lineage.

import path from 'node:path';
import type { Clock } from '../../shared/clock.ts';
import { codedError, errorCode, errorMessage } from '../../shared/errors.ts';
import type { StoredManifest } from '../../shared/manifest.ts';
import { isOneOf } from '../../shared/plain.ts';
import type { Failure } from '../../shared/reply.ts';
import { sentenceFor } from '../documents/sentences.ts';
import { retryBusy } from '../kit/busy-retry.ts';
import type { Files } from '../kit/files.ts';
import type { SeenPackage } from '../packages/package-reader.ts';
import type { Source, WrittenPackage } from '../packages/package-writer.ts';
import type { Packages } from '../packages/packages.ts';
import { signatureChanged, statSignature } from '../storage/cloud/package-integrity.ts';

export interface Store {
  root: string;
  packages: Packages;
  files: Files;
  clock: Clock;
  trash(file: string): Promise<void>;
  /** What the run that works on this store has written. */
  written?: readonly WrittenPackage[];
}

/** A visible package and its manifest. */
export interface Tip {
  tipPath: string;
  tipManifest: StoredManifest;
}

export interface Refusal extends Failure {
  why: string;
}

export type Outcome<Good = unknown, Bad = unknown> = ({ ok: true } & Good) | (Refusal & Bad);

const CHANGED_ELSEWHERE = 'This SOP changed somewhere else. Try again.';

export const refuse = (why: string, error: string): Refusal => ({ ok: false, why, error });

/** Carries a refusal out of work that fails by throwing. */
export class Refused extends Error {
  readonly refusal: Refusal;

  constructor(refusal: Refusal) {
    super(refusal.error);
    this.refusal = refusal;
  }
}

export const CHANGED = refuse('changed', CHANGED_ELSEWHERE);

export const changedElsewhere = () => codedError('EPKGCHANGED', CHANGED_ELSEWHERE);

/** Another file lies where ours, or none, was expected. */
export const isChange = (error: unknown): boolean => isOneOf(['EPKGCHANGED', 'EEXIST'], errorCode(error));

export const sentenceOf = (error: unknown): string =>
  isChange(error) ? CHANGED_ELSEWHERE : sentenceFor(error, 'versions');

/** The Trash fails in words that nobody could act on; only a busy file and a refused step have their own. */
export const wordedOr = (error: unknown, otherwise: string): string =>
  isOneOf(['EBUSY_TIMEOUT', 'EREADONLY', 'ENGINE_REFUSED'], errorCode(error)) ? errorMessage(error) : otherwise;

export const tipOf = ({ file, manifest }: SeenPackage): Tip => ({ tipPath: file, tipManifest: manifest });

export const nowIso = ({ clock }: Store): string => new Date(clock.now()).toISOString();

export const manifestOrNull = ({ packages }: Store, file: string) => packages.readManifest(file).catch(() => null);

export const isUnchanged = async ({ file, signature }: Source) =>
  !signatureChanged(signature, await statSignature(file));

/** A stamp is asked again when a colleague's file arrives, so it must make sure that it is still the same version. */
export function stampVersion(
  store: Store,
  file: string,
  id: string,
  fieldsFor: (now: StoredManifest) => StoredManifest | null,
) {
  return store.packages.stampManifest(file, (manifest) => {
    if (manifest.id !== id) throw changedElsewhere();
    return fieldsFor(manifest);
  });
}

/** For work that moves versions: it knows every package that it writes, also those of an earlier run that was cut off. */
export function startRun<S extends Store>(
  store: S,
  before: readonly WrittenPackage[] = [],
  willWrite?: (one: WrittenPackage) => unknown,
): S & { written: readonly WrittenPackage[] } {
  const written = [...before];
  const writing = store.packages.noting(async (one) => {
    await willWrite?.(one);
    written.push(one);
  });
  return { ...store, packages: { ...store.packages, ...writing }, written };
}

/** The file is as this run has left it. */
export async function isOwn({ written = [] }: Store, file: string): Promise<boolean> {
  const now = await statSignature(file);
  return written.some((one) => one.file === file && !signatureChanged(one.signature, now));
}

const isSame = (a: Source, b: Source | null): boolean =>
  a.file === b?.file && !signatureChanged(a.signature, b.signature);

/** This run has copied the file's text, to there or from there, and the other file is still as it was then. */
export async function isElsewhere({ written = [] }: Store, seen: Source): Promise<boolean> {
  const holders = [seen];
  for (const holder of holders) {
    for (const one of written) {
      const other = isSame(holder, one) ? one.of : isSame(holder, one.of) ? one : null;
      if (other && !holders.some((known) => isSame(known, other))) holders.push(other);
    }
    if (holder.file !== seen.file && (await isUnchanged(holder))) return true;
  }
  return false;
}

/** Moves a file to the Trash, also one that somebody has just looked into. */
export function recycleVersion({ clock, trash }: Store, file: string): Promise<void> {
  const what = 'moving the version to the Recycle Bin';
  return retryBusy(() => trash(file), { what, target: path.dirname(file), clock });
}

/**
 * Removes the very file that was seen. No caller can lose its text by this: it goes to the Trash, unless the run has
 * itself just copied it and the other file is there.
 */
export function removeSeen(store: Store, seen: Source): Promise<void> {
  async function remove(): Promise<void> {
    if (!(await isUnchanged(seen))) throw changedElsewhere();
    await ((await isElsewhere(store, seen)) ? store.files.unlink(seen.file) : store.trash(seen.file));
  }
  return retryBusy(remove, { what: 'removing a version', target: seen.file, clock: store.clock });
}
