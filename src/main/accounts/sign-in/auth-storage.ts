// Keeps the sign-in token between runs, sealed by the system's key store. Where that can't be done the token lives
// in memory for this run; it is never written in the clear.

import { existsSync, mkdirSync, readFileSync, rmSync, truncateSync } from 'node:fs';
import path from 'node:path';
import type { Vault } from '../../../desktop/desktop.ts';
import type { LogLine } from '../../kit/log-file.ts';
import { writeFileSafelySync } from '../../kit/write-file.ts';
import { isAvailable, isEnvelope, openToken, PLAUSIBLE_TOKEN, sealToken } from './token-envelope.ts';

const WARNING = Object.freeze({
  memoryOnly:
    '[auth-storage] OS secure storage unavailable; the session is kept in memory only and will not persist across launches',
  notWritten: '[auth-storage] auth.bin could not be written; the session is kept in memory only',
  locked: '[auth-storage] the OS secure storage did not open auth.bin; keeping it for later',
  undecryptable:
    '[auth-storage] auth.bin does not decrypt with the current OS key; removing it (the user signs in again)',
});

export const diskTokenFiles = {
  exists: (file: string): boolean => existsSync(file),
  read: (file: string): Buffer => readFileSync(file),
  remove: (file: string): void => rmSync(file, { force: true }),
  empty: (file: string): void => truncateSync(file),
  write(file: string, content: Uint8Array | string): void {
    mkdirSync(path.dirname(file), { recursive: true });
    writeFileSafelySync(file, content, { mode: 0o600 });
  },
};

export interface AuthStorageDeps {
  vault: Vault;
  userDataDir: string;
  warn: LogLine;
  files?: typeof diskTokenFiles;
  platform?: NodeJS.Platform;
}

/** A token that this computer no longer uses, kept until the service has heard so. */
export interface OldTokenSlot {
  save(token: string): boolean;
  load(): string | null;
  has(): boolean;
  clear(): void;
}

export interface AuthStorage {
  /** Never fails. False means that the token will be gone when this run ends. */
  saveToken(token: string): boolean;
  loadToken(): string | null;
  /** The token as the last save or load left it. It never asks the key store, which may be locked and slow to say so. */
  tokenAtHand(): string | null;
  clearToken(): void;
  /** Also true for a file that can't be opened at the moment. */
  hasStored(): boolean;
  warmEncryptionKey(): boolean;
  oldToken: OldTokenSlot;
}

function works(work: () => unknown): boolean {
  try {
    work();
    return true;
  } catch {
    return false;
  }
}

export function createAuthStorage(deps: AuthStorageDeps): AuthStorage {
  const { vault, userDataDir, warn, files = diskTokenFiles, platform = process.platform } = deps;
  const tokenFile = path.join(userDataDir, 'auth.bin');
  const oldTokenFile = path.join(userDataDir, 'auth-old.bin');
  /** Says that `auth.bin` was signed out while another program held it. */
  const voidMark = path.join(userDataDir, 'auth.void');
  const warned = new Set<string>();
  let inMemory: string | null = null;
  let fileIsVoid = false;

  function warnOnce(line: string): void {
    if (!warned.has(line)) warn(line);
    warned.add(line);
  }

  const remove = (file: string) => works(() => files.remove(file));
  const writeSealed = (file: string, token: string) => works(() => files.write(file, sealToken(vault, token)));
  const isVoid = () => fileIsVoid || files.exists(voidMark);

  function read(file: string): Buffer | null {
    try {
      return files.read(file);
    } catch {
      return null;
    }
  }

  function setVoid(now: boolean): void {
    fileIsVoid = now;
    works(() => (now ? files.write(voidMark, '') : files.remove(voidMark)));
  }

  /** On a shared computer, a file that outlives its sign-out lets the next person in. */
  function discardFile(): void {
    setVoid(!remove(tokenFile) && !works(() => files.empty(tokenFile)));
  }

  function saveToken(token: string): boolean {
    inMemory = token;
    const available = isAvailable(vault);
    if (available && writeSealed(tokenFile, token)) {
      setVoid(false);
      return true;
    }
    warnOnce(available ? WARNING.notWritten : WARNING.memoryOnly);
    discardFile();
    return false;
  }

  function loadFromFile(): string | null {
    if (isVoid()) {
      discardFile();
      return null;
    }
    const bytes = read(tokenFile);
    if (!bytes) return null;
    const opened = openToken(vault, bytes);
    if (opened.state === 'token' && (!opened.olderForm || writeSealed(tokenFile, opened.token))) return opened.token;

    if (!isAvailable(vault)) warnOnce(WARNING.memoryOnly);
    else if (opened.state === 'locked') warnOnce(WARNING.locked);
    else if (opened.state === 'undecryptable') warn(WARNING.undecryptable);
    if (opened.state !== 'locked') discardFile();
    return null;
  }

  const oldToken: OldTokenSlot = {
    save(token) {
      const saved = isAvailable(vault) && PLAUSIBLE_TOKEN.test(token) && writeSealed(oldTokenFile, token);
      if (!saved) remove(oldTokenFile);
      return saved;
    },
    load() {
      const bytes = read(oldTokenFile);
      if (!bytes) return null;
      const opened = isEnvelope(bytes) ? openToken(vault, bytes) : null;
      if (opened?.state === 'token') return opened.token;
      if (opened?.state !== 'locked') remove(oldTokenFile);
      return null;
    },
    has: () => files.exists(oldTokenFile),
    clear: () => void remove(oldTokenFile),
  };

  return {
    saveToken,
    loadToken() {
      // Nobody can say what the file holds before the key store has answered.
      if (vault.answered()) inMemory ??= loadFromFile();
      return inMemory;
    },
    tokenAtHand: () => inMemory,
    clearToken() {
      inMemory = null;
      discardFile();
    },
    hasStored: () => inMemory !== null || (!isVoid() && files.exists(tokenFile)),
    // Windows makes its key at the first use; that should not be the moment somebody signs in.
    warmEncryptionKey: () => platform === 'win32' && isAvailable(vault) && works(() => vault.seal('ostrel-key-warmup')),
    oldToken,
  };
}
