// Prints a finished page to PDF, in a hidden page that runs no script and can load nothing but the page itself.
// The page is served from memory: no copy of it lies in the temp folder.

import { randomUUID } from 'node:crypto';
import type { Desktop, Profile, SchemeGrant } from '../../desktop/desktop.ts';
import { codedError } from '../../shared/errors.ts';
import { isCancelled, unlessCancelled } from '../kit/cancelled.ts';
import type { Bytes } from './workshop/jobs.ts';

export const PRINT_SCHEME: SchemeGrant = { name: 'ostrel-print' };

const PIECE_BYTES = 2 ** 18;
const PDF_OPTIONS = Object.freeze({ backgrounds: true, marginInches: 0.4 });

/** Handed over whole, a long page would be copied several times in one go. */
function inPieces(bytes: Bytes): ReadableStream<Bytes> {
  let at = 0;
  return new ReadableStream({
    pull(stream) {
      if (at < bytes.length) stream.enqueue(bytes.subarray(at, at + PIECE_BYTES));
      else stream.close();
      at += PIECE_BYTES;
    },
  });
}

export function createPrinter({ profiles, windows }: Pick<Desktop, 'profiles' | 'windows'>) {
  /** By address, while they are being printed. */
  const pages = new Map<string, Bytes>();
  let profile: Profile | undefined;

  function closedProfile(): Profile {
    const made = profiles.temporary(PRINT_SCHEME.name);
    made.refusePermissions();
    made.allowRequests(({ url, type }) => /^data:/i.test(url) || (type === 'mainFrame' && pages.has(url)));
    made.serve(PRINT_SCHEME.name, async ({ url }) => {
      const headers = { 'content-type': 'text/html; charset=utf-8', 'cache-control': 'no-store' };
      const page = pages.get(url);
      return new Response(page && inPieces(page), { status: page ? 200 : 404, headers });
    });
    return made;
  }

  /** Prints may overlap. */
  return async function printPdf(html: Bytes, signal: AbortSignal): Promise<Uint8Array> {
    profile ??= closedProfile();
    const address = `${PRINT_SCHEME.name}://page/${randomUUID()}`;
    const page = windows.openPage({ profile, scripts: false });
    pages.set(address, html);
    try {
      const printing = page.load(address).then(() => page.printToPdf(PDF_OPTIONS));
      return await unlessCancelled(signal, printing);
    } catch (error) {
      if (isCancelled(error)) throw error;
      throw codedError('PRINT_FAILED', 'The PDF could not be made. Try again.', error);
    } finally {
      pages.delete(address);
      page.close();
    }
  };
}
