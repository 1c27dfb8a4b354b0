// The user's own logo for documents. The bytes that a page sends are never stored, only what the sandboxed
// decoder made of them.

import { mkdirSync, rmSync } from 'node:fs';
import path from 'node:path';
import { fieldsOf } from '../../../shared/plain.ts';
import { failure } from '../../../shared/reply.ts';
import type { GuardedHandle } from '../../gate/handle.ts';
import { writeFileSafelySync } from '../../kit/write-file.ts';
import { orFailure } from '../or-failure.ts';

const MAX_LOGO_BYTES = 256 * 1024;
const PNG_SIGNATURE = [137, 80, 78, 71, 13, 10, 26, 10];

/** Decodes a picture where it can do no harm and encodes it anew as PNG. */
export type SanitizeImage = (bytes: Uint8Array) => Promise<Uint8Array>;

export function registerLogoRequests(
  guardedHandle: GuardedHandle,
  brandingFolder: string,
  sanitizeImage: SanitizeImage,
): void {
  const logoPath = path.join(brandingFolder, 'logo.png');

  guardedHandle('branding-clear-logo', () =>
    orFailure(() => {
      rmSync(logoPath, { force: true });
      return { ok: true };
    }),
  );

  guardedHandle('branding-set-logo', (_, payload) =>
    orFailure(async () => {
      const { bytes } = fieldsOf(payload);
      if (!(bytes instanceof Uint8Array) || bytes.length === 0) return failure('No bytes provided');
      if (bytes.length > MAX_LOGO_BYTES) return failure('Logo exceeds 256 KB');
      if (!PNG_SIGNATURE.every((byte, at) => bytes[at] === byte)) return failure('Logo must be a PNG image');
      const clean = await sanitizeImage(bytes).catch(() => null);
      if (!clean) return failure('That image could not be read');
      mkdirSync(brandingFolder, { recursive: true });
      writeFileSafelySync(logoPath, clean);
      return { ok: true, logoPath };
    }),
  );
}
