// Runs the small Windows program that reads file attributes, hides, pins and checks signatures.
// Where it is missing, fails or hangs, every call has "no answer" and the caller goes on without it.

import { execFile, execFileSync, type StdioOptions } from 'node:child_process';
import path from 'node:path';
import { fieldsOf, parseJson, textOr } from '../../../shared/plain.ts';
import { lstatOrNull } from '../../kit/path-confine.ts';

/**
 * The blocking limit is the shortest because attrsSync holds up the whole event loop while it
 * waits.
 */
const TIMEOUT_MS = Object.freeze({ usual: 15_000, blocking: 4000, pin: 120_000, verify: 30_000 });
const SHIPPED = path.join(import.meta.dirname, '..', '..', '..', '..', 'native', 'ostrel-winutil.exe');

export interface CodeSignature {
  valid: boolean;
  code: string;
  subject: string;
  issuer: string;
  path: string;
}

/**
 * The shift by zero turns a signed 32-bit number into its unsigned form, so -1 becomes 4294967295.
 * Empty text fails the pattern and gives null, which lets callers pass an empty string for a
 * failed run.
 */
export function parseAttrs(text: string): number | null {
  return /^-?\d+$/.test(text.trim()) ? Number(text) >>> 0 : null;
}

/**
 * Without a real boolean in `valid` there is no answer at all, so the string "yes" gives null and
 * not an invalid signature.
 */
function parseSignature(text: string): CodeSignature | null {
  const { valid, code, subject, issuer, path: file } = fieldsOf<CodeSignature>(parseJson(text));
  if (typeof valid !== 'boolean') return null;
  return { valid, code: String(code ?? ''), subject: textOr(subject), issuer: textOr(issuer), path: textOr(file) };
}

/**
 * The candidates are tried in order, and the search is repeated at every call, so nothing is
 * remembered about a program that was missing before.
 */
export function createWinutil({ platform = process.platform, candidates = [SHIPPED] } = {}) {
  const helperPath = (): string | null =>
    platform === 'win32' ? (candidates.find((file) => lstatOrNull(file)?.isFile()) ?? null) : null;

  /** The program's output when it ended well, else null. */
  function run(args: string[], timeout: number): Promise<string | null> {
    const helper = helperPath();
    if (!helper) return Promise.resolve(null);
    // execFile can also throw at once, for instance on an argument with a null byte. Inside the
    // promise that becomes a rejection, which the catch turns into null.
    return new Promise<string | null>((resolve) => {
      execFile(helper, args, { timeout, windowsHide: true }, (error, out) => resolve(error ? null : out));
    }).catch(() => null);
  }

  return {
    helperPath,
    async attrs(file: string, { timeout }: { timeout: number } = { timeout: TIMEOUT_MS.usual }) {
      return parseAttrs((await run(['attrs', file], timeout)) ?? '');
    },
    attrsSync(file: string, { timeout }: { timeout: number } = { timeout: TIMEOUT_MS.blocking }): number | null {
      const helper = helperPath();
      if (!helper) return null;
      try {
        // Error output is dropped; by default execFileSync would pass it on to this process's own.
        const stdio: StdioOptions = ['ignore', 'pipe', 'ignore'];
        return parseAttrs(String(execFileSync(helper, ['attrs', file], { timeout, windowsHide: true, stdio })));
      } catch {
        return null;
      }
    },
    // Success is judged by the exit code alone. The comparison with null matters, because a run
    // that prints nothing gives an empty string.
    hide: async (file: string) => (await run(['hide', file], TIMEOUT_MS.usual)) !== null,
    async pin(file: string, { recurse = false } = {}) {
      return (await run(['pin', file, ...(recurse ? ['--recurse'] : [])], TIMEOUT_MS.pin)) !== null;
    },
    verify: async (file: string) => parseSignature((await run(['verify', file], TIMEOUT_MS.verify)) ?? ''),
  };
}

export type Winutil = ReturnType<typeof createWinutil>;

export const winutil: Winutil = createWinutil();
