// The secrets that tie a library to its folder. Each is a small file in the library's hidden folder, so every computer
// that syncs the folder has them; the service only ever hears a hash, the proof. Nothing here is kept in memory.

import { createHash, randomBytes } from 'node:crypto';
import fs from 'node:fs/promises';
import path from 'node:path';
import { errorCode } from '../../../shared/errors.ts';
import { fieldsOf, integerOrNull, textOr } from '../../../shared/plain.ts';
import { INTERNAL_PARENT, PROOF_SUBDIR } from '../../kit/internal-folder.ts';
import type { LogLine } from '../../kit/log-file.ts';
import {
  confinedRealDirAsync,
  confinedRealFile,
  realPathOrNull,
  safeMkdirpUnderAsync,
} from '../../kit/path-confine.ts';
import { writeFileSafely } from '../../kit/write-file.ts';
import { hydrateProcessFile } from '../../storage/cloud/hydrate.ts';
import { isFlatFileMaterialized, readJsonFile } from '../../storage/cloud/sync-state.ts';
import { winutil } from '../../storage/cloud/winutil.ts';
import { isInnerLibrary } from '../../storage/library-bounds.ts';
import { nameBehindStub } from '../../storage/library-names.ts';

const PROOF_LABEL = 'ostrel-folder-proof-v1';
const FILE_LIMIT = 32;
const HYDRATE_TIMEOUT_MS = 60_000;
/** Also the longer names under which sync clients keep a second copy. */
const SECRET_FILE_NAME = /^[0-9a-f]{16}[^/\\]{0,100}\.json$/i;
const SECRET = /^[\w-]{43}$/;

export interface Secret {
  secret: string;
  /** The name of its file. */
  name: string;
  createdAt: string;
}

export interface SecretsReading {
  /** "waiting": nothing usable yet, but something may still arrive. "refused": a link is in the way. */
  state: 'ready' | 'waiting' | 'absent' | 'refused';
  /** Each once, the newest first. */
  secrets: Secret[];
  /** Files that can't be read here yet. */
  pending: string[];
  /** Nothing is pending or of a newer format: what is not among the secrets is not in the folder. */
  whole: boolean;
}

export const proofOf = (libraryId: string, { secret }: Pick<Secret, 'secret'>): string =>
  createHash('sha256').update([PROOF_LABEL, libraryId.toLowerCase(), secret].join('\n')).digest('hex');

export const proofsFor = (libraryId: string, secrets: readonly Secret[]): string[] =>
  secrets.map((secret) => proofOf(libraryId, secret));

export const proofDir = (root: string): string => path.resolve(root, INTERNAL_PARENT, PROOF_SUBDIR);

/** Why the folder can't be read, or null when it is a real one. */
async function obstacleAt(folder: string): Promise<SecretsReading['state'] | null> {
  try {
    return (await fs.lstat(folder)).isDirectory() ? null : 'refused';
  } catch (error) {
    const beside = errorCode(error) === 'ENOENT' && (await fs.readdir(path.dirname(folder)).catch(() => null));
    // Under another letter case it may have come from a system that does not tell the two apart.
    return beside && !beside.some((name) => name.toLowerCase() === path.basename(folder)) ? 'absent' : 'waiting';
  }
}

async function examine(file: string, realRoot: string): Promise<Secret | 'pending' | 'newer' | 'skipped'> {
  const found = confinedRealFile(file, realRoot);
  if (!found.ok) return found.reason === 'missing' ? 'pending' : 'skipped';
  const stored = (await isFlatFileMaterialized(found.safePath)) ? await readJsonFile(found.safePath) : undefined;
  if (stored === undefined) return 'pending';
  const { v, secret, createdAt } = fieldsOf(stored);
  if ((integerOrNull(v) ?? 0) > 1) return 'newer';
  if (v !== 1 || typeof secret !== 'string' || !SECRET.test(secret)) return 'skipped';
  return { secret, name: path.basename(file), createdAt: textOr(createdAt) };
}

const byText = (a: string, b: string) => Number(a > b) - Number(a < b);

/** `first` names the files that must be among those examined, however many there are. Never fails. */
export async function readSecrets(root: string, first: readonly string[] = []): Promise<SecretsReading> {
  const none = (state: SecretsReading['state']) => ({ state, secrets: [], pending: [], whole: state === 'absent' });
  const realRoot = realPathOrNull(root);
  if (realRoot === null) return none('waiting');
  const folder = proofDir(realRoot);
  const obstacle = (await obstacleAt(path.dirname(folder))) ?? (await obstacleAt(folder));
  if (obstacle) return none(obstacle);
  if (!(await confinedRealDirAsync(realRoot, folder))) return none('refused');
  const names = await fs.readdir(folder).catch(() => null);
  if (!names) return none('waiting');

  const inFolder = (name: string) => path.join(folder, name);
  const isSecretFile = (name: string) => SECRET_FILE_NAME.test(name);
  const inOrder = new Set([...first.filter((name) => names.includes(name)), ...names.sort()]);
  const files = [...inOrder].filter(isSecretFile).slice(0, FILE_LIMIT).map(inFolder);
  const found = await Promise.all(files.map((file) => examine(file, realRoot)));

  const stubs = names.map((name) => nameBehindStub(name) ?? '').filter(isSecretFile);
  const pending = [...stubs.map(inFolder), ...files.filter((_, at) => found[at] === 'pending')];
  const secrets = found
    .filter((entry) => typeof entry === 'object')
    .sort((a, b) => byText(b.createdAt, a.createdAt) || byText(a.name, b.name))
    .filter((entry, at, all) => all.findIndex(({ secret }) => secret === entry.secret) === at);
  const whole = pending.length === 0 && !found.includes('newer');
  if (secrets.length > 0) return { state: 'ready', secrets, pending, whole };
  return { state: whole ? 'absent' : 'waiting', secrets, pending, whole };
}

/** After trying to bring the pending files down from the cloud. */
export async function readSecretsHydrated(root: string, first: readonly string[] = []): Promise<SecretsReading> {
  const reading = await readSecrets(root, first);
  if (reading.pending.length === 0) return reading;
  for (const file of reading.pending.slice(0, FILE_LIMIT)) {
    await winutil.pin(file);
    await hydrateProcessFile(file, { root, timeoutMs: HYDRATE_TIMEOUT_MS });
  }
  return readSecrets(root, first);
}

/** One more secret beside those that are there; null in a folder that is no library, or not wholly readable. */
export async function mintSecret(root: string, now: number, log: LogLine): Promise<Secret | null> {
  const { state, whole } = await readSecrets(root);
  if (!whole) log(`folder proof: not made (${state})`);
  const realRoot = realPathOrNull(root);
  if (!whole || realRoot === null || !(await isInnerLibrary(realRoot))) return null;
  const folder = await safeMkdirpUnderAsync(realRoot, [INTERNAL_PARENT, PROOF_SUBDIR]);
  if (!folder || !(await confinedRealDirAsync(realRoot, folder))) return null;

  const [secret, name] = [randomBytes(32).toString('base64url'), `${randomBytes(8).toString('hex')}.json`];
  try {
    await writeFileSafely(
      path.join(folder, name),
      JSON.stringify({ v: 1, secret, createdAt: new Date(now).toISOString() }),
      {
        what: 'writing the folder proof',
        createOnly: true,
      },
    );
  } catch (error) {
    log(`folder proof: could not be written (${errorCode(error) ?? 'error'})`);
    return null;
  }
  return (await readSecrets(root, [name])).secrets.find((read) => read.secret === secret) ?? null;
}
