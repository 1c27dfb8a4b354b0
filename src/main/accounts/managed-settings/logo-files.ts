// An organisation's logo as a file that exports can use. Its own bytes reach only the sandboxed decoder; the file
// holds the PNG that was made anew from the pixels.

import { createHash } from 'node:crypto';
import { existsSync } from 'node:fs';
import fs from 'node:fs/promises';
import path from 'node:path';
import type { ManagedValue } from '../../../shared/managed-keys.ts';
import { logoBytes, looksLikePng } from '../../../shared/org-logo.ts';
import { createQueue } from '../../../shared/queue.ts';
import { writeFileSafely } from '../../kit/write-file.ts';
import type { ManagedOrg } from './managed-orgs.ts';

/** The user's own logo lies in the same folder; only names of this form are ever removed. */
const LOGO_FILE_NAME = /^org-logo-[0-9a-f]{16}\.png$/;

export type ConvertLogo = (bytes: Uint8Array) => Promise<Uint8Array>;

const logoFileName = (bytes: Uint8Array) =>
  `org-logo-${createHash('sha256').update('clean-png:').update(bytes).digest('hex').slice(0, 16)}.png`;

/** Each picture once, under the name of its file. */
function logosOf(orgs: readonly ManagedOrg[]): Map<string, Uint8Array> {
  const values = orgs.flatMap((org) => [org, ...org.libraries].map(({ settings }) => settings['branding.logo']?.value));
  const pictures = [...new Set(values)].map(logoBytes).filter((bytes) => bytes !== null);
  return new Map(pictures.map((bytes) => [logoFileName(bytes), bytes]));
}

export function createLogoFiles(folder: string, convert: ConvertLogo) {
  // Writing and removing take turns, so that a logo that was under way at a sign-out does not come back after it.
  const inTurn = createQueue();

  async function make(file: string, bytes: Uint8Array, isWanted: () => boolean): Promise<void> {
    const png = await convert(bytes);
    await inTurn(async () => {
      if (!looksLikePng(png) || !isWanted()) return;
      await fs.mkdir(folder, { recursive: true });
      await writeFileSafely(file, png, { mode: 0o644 });
    });
  }

  return {
    fileOf(logo: ManagedValue): string | null {
      const bytes = logoBytes(logo);
      const file = bytes && path.join(folder, logoFileName(bytes));
      return file && existsSync(file) ? file : null;
    },

    /** Makes the missing files, one after the other. One that fails is tried again the next time. */
    async prepareLogos(orgs: readonly ManagedOrg[], isWanted: () => boolean): Promise<void> {
      for (const [name, bytes] of logosOf(orgs)) {
        const file = path.join(folder, name);
        if (isWanted() && !existsSync(file)) await make(file, bytes, isWanted).catch(() => {});
      }
    },

    /** The organisations are asked for when its turn has come. */
    keepOnlyThoseOf: (orgs: () => readonly ManagedOrg[]): Promise<void> =>
      inTurn(async () => {
        const names = (await fs.readdir(folder).catch(() => [])).filter((name) => LOGO_FILE_NAME.test(name));
        const needed = logosOf(orgs());
        const unneeded = names.filter((name) => !needed.has(name));
        await Promise.allSettled(unneeded.map((name) => fs.rm(path.join(folder, name))));
      }),
  };
}
