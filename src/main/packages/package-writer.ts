// Puts a new package file in place. Colleagues and sync clients write to the same folder, so the caller says
// what it believes to be there, and that is looked at again before every try: their file is never replaced.

import { createHash } from 'node:crypto';
import type { FileHandle } from 'node:fs/promises';
import path from 'node:path';
import type { Clock } from '../../shared/clock.ts';
import { codedError, errorCode, errorMessage } from '../../shared/errors.ts';
import { isOneOf } from '../../shared/plain.ts';
import { BUSY_MESSAGE } from '../kit/busy-retry.ts';
import { digestOf } from '../kit/file-digest.ts';
import type { Files } from '../kit/files.ts';
import { step } from '../kit/step-timing.ts';
import { isReadOnlyFile, writeFileSafely } from '../kit/write-file.ts';
import { type StatSignature, signatureChanged } from '../storage/cloud/package-integrity.ts';
import { assertWritableSize } from './package-limits.ts';
import type { PackageFile, PackageReader } from './package-reader.ts';
import { placeFields } from './place.ts';
import { rewriteTempPathFor } from './rewrite-tmp.ts';
import { writeZip, type ZipPlan } from './zip/zip-writer.ts';

/** The file that may be replaced (else "EPKGCHANGED"), or that there must be none (else "EEXIST"). */
export type Expected = StatSignature | 'absent';

/** A file that is read from, as long as it is still the one that was seen (else "EPKGCHANGED"). */
export interface Source {
  file: string;
  signature: StatSignature;
}

/** A package that is about to get its name. */
export interface WrittenPackage extends Source {
  /** The file from which it has all its text, if there is one. */
  of: Source | null;
  /** No other file had the name before. */
  isNew: boolean;
}

export type PackageWriter = ReturnType<typeof createPackageWriter>;

interface Deps {
  reader: PackageReader;
  libraryRoot: () => string | null;
  files: Files;
  clock: Clock;
  /** Runs before each package gets its name, and may hold it back. Whoever notes it knows of every one, whatever is cut off. */
  willWrite?(written: WrittenPackage): unknown;
}

const FILE_READ_ONLY = 'This SOP’s file is read-only, so Ostrel can’t change it.';
const GONE = ['ENOENT', 'ENOTDIR'];
/** Network drives say these of a rename whose target somebody holds. */
const HELD = ['EEXIST', 'EAGAIN', 'ETXTBSY'];

const changedMeanwhile = () => codedError('EPKGCHANGED', 'This SOP changed somewhere else while it was being saved.');
const sourceOf = (of: Source | null): Source | null => of && { file: of.file, signature: of.signature };
const notAsWritten = () => codedError('EIO', 'the copy did not match');

export function createPackageWriter({ reader, libraryRoot, files, clock, willWrite }: Deps) {
  const rename: Files['rename'] = (from, to) =>
    files.rename(from, to).catch((error: unknown) => {
      throw isOneOf(HELD, errorCode(error)) ? codedError('EBUSY', errorMessage(error), error) : error;
    });

  async function assertUnchanged(target: string, expected: Expected): Promise<void> {
    if (expected === 'absent') return;
    const found = await files.stat(target).catch((error: unknown) => {
      if (isOneOf(GONE, errorCode(error))) return null;
      throw error;
    });
    if (signatureChanged(expected, found)) throw changedMeanwhile();
    // A colleague's file that only its owner may write is no refusal.
    if (found && isReadOnlyFile(found)) throw codedError('EPKGREADONLY', FILE_READ_ONLY);
  }

  /** The new signature is the temporary's: after the rename the name may already be somebody else's file. */
  async function replace(
    target: string,
    expected: Expected,
    length: number,
    write: (file: FileHandle) => Promise<void>,
    { of, check }: { of: Source | null; check?: ((temporary: string) => Promise<void>) | undefined },
  ) {
    const signature: StatSignature = { mtimeMs: 0, size: 0 };
    try {
      await writeFileSafely(target, write, {
        what: 'replacing a package',
        temporary: await rewriteTempPathFor(target, libraryRoot(), length),
        createOnly: expected === 'absent',
        files: { ...files, rename },
        clock,
        async beforeRename(temporary) {
          await check?.(temporary);
          ({ mtimeMs: signature.mtimeMs, size: signature.size } = await files.stat(temporary));
          const isNew = expected === 'absent';
          await willWrite?.({ file: target, signature: { ...signature }, of: sourceOf(of), isNew });
          await assertUnchanged(target, expected);
        },
      });
      return signature;
    } catch (error) {
      if (errorCode(error) === 'EBUSY_TIMEOUT') {
        const message = `Couldn’t save ${path.basename(target)}. ${BUSY_MESSAGE}`;
        throw Object.assign(codedError('EBUSY_TIMEOUT', message, error), { busy: true });
      }
      // A file or folder that went away under us fails in many ways; the caller needs to hear only one.
      if (isOneOf([...GONE, 'EZIPSTRUCTURE'], errorCode(error))) await assertUnchanged(target, expected);
      throw error;
    }
  }

  const readingFrom = <T>(source: Source, work: (old: PackageFile) => Promise<T>): Promise<T> =>
    reader.withPackage(source.file, (old) => {
      if (signatureChanged(source.signature, old.signature)) throw changedMeanwhile();
      return work(old);
    });

  /** Entries that the plan carries over are read from the source, by default the file that is being replaced. */
  function writePackage(
    target: string,
    expected: Expected,
    plan: ZipPlan,
    { from, of = null, verify }: { from?: Source; of?: Source | null; verify?: true } = {},
  ): Promise<StatSignature> {
    assertWritableSize(plan.length, plan.entries.length);
    const source = from ?? (expected === 'absent' ? null : { file: target, signature: expected });

    function write(file: FileHandle): Promise<void> {
      if (!source || plan.entries.every((entry) => 'packed' in entry)) {
        return writeZip(file, plan, () => Promise.reject(changedMeanwhile()));
      }
      return readingFrom(source, (old) => writeZip(file, plan, old.packed));
    }
    const check = verify && source ? (temporary: string) => assertWritten(temporary, plan, source) : undefined;

    return step('write', () => replace(target, expected, plan.length, write, { of, check }));
  }

  function assertWritten(temporary: string, { entries }: ZipPlan, source: Source): Promise<void> {
    return readingFrom(source, (old) =>
      reader.withPackage(temporary, async (written) => {
        for (const entry of entries) {
          const meant = 'packed' in entry ? entry.packed : await old.packed(entry.carriedFrom);
          if (!meant.equals(await written.packed(entry))) throw notAsWritten();
        }
      }),
    );
  }

  /** Replaces a package by a copy of another file. With `verify` the copy is read back before it gets its name. */
  function replacePackage(
    target: string,
    source: string | Source,
    { expect, verify }: { expect: Expected; verify?: true },
  ) {
    let copied: string | undefined;

    async function write(file: FileHandle): Promise<void> {
      await using original = await files.open(typeof source === 'string' ? source : source.file, 'r');
      if (typeof source !== 'string' && signatureChanged(source.signature, await original.stat()))
        throw changedMeanwhile();
      const hash = verify && createHash('sha256');
      for await (const chunk of original.createReadStream({ autoClose: false, highWaterMark: 2 ** 20 })) {
        hash?.update(chunk);
        await file.writeFile(chunk);
      }
      copied = hash?.digest('hex');
    }

    async function check(temporary: string): Promise<void> {
      if ((await digestOf(temporary)) !== copied) throw notAsWritten();
    }

    const of = typeof source === 'string' ? null : source;
    return replace(target, expect, 0, write, { of, check: verify && check });
  }

  return {
    writePackage,
    replacePackage,
    /** What a package says of the place where it is written. */
    placeOf: (target: string) => placeFields(libraryRoot(), target),
  };
}
