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
import type { Source } from '../packages/package-writer.ts';
import type { Packages } from '../packages/packages.ts';
import { signatureChanged, statSignature } from '../storage/cloud/package-integrity.ts';

export interface Store {
  root: string;
  packages: Packages;
  files: Files;
  clock: Clock;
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

export type Recycle = (file: string) => Promise<void>;

export function recycleVersion({ clock }: Store, trash: Recycle, file: string): Promise<void> {
  return retryBusy(() => trash(file), {
    what: 'moving the version to the Recycle Bin',
    target: path.dirname(file),
    clock,
  });
}

/** Removes the very file that was seen, and only while the one that makes it needless is still as seen, too. */
export function removeSeen(
  { files, clock }: Store,
  seen: Source,
  { onlyWhile }: { onlyWhile?: Source } = {},
): Promise<void> {
  // A file is never needless on its own account.
  if (onlyWhile && path.resolve(onlyWhile.file) === path.resolve(seen.file)) return Promise.reject(changedElsewhere());
  async function remove(): Promise<void> {
    if ((onlyWhile && !(await isUnchanged(onlyWhile))) || !(await isUnchanged(seen))) throw changedElsewhere();
    await files.unlink(seen.file);
  }
  return retryBusy(remove, { what: 'removing a version', target: seen.file, clock });
}
