// The bodies that go to and come from the hidden pages. A page has opened a file from outside and may have been taken
// over by it, so what it sends is counted as it comes.

import { stat } from 'node:fs/promises';
import { streamOfFile } from '../../shell/pages/resource-scheme.ts';

/** A media element keeps an open-ended range open, and all pages of a profile share six connections. */
const OPEN_RANGE_BYTES = 4 * 2 ** 20;

export const empty = (status = 204) => new Response(null, { status });

export async function readBytes({ headers, body }: Request, cap: number): Promise<Buffer> {
  const declared = Number(headers.get('content-length') ?? Number.NaN);
  if (declared > cap) throw new Error('too large');
  // Filled chunk by chunk: joining a still's chunks in one go would hold up the process.
  const bytes = Buffer.allocUnsafeSlow(declared >= 0 ? declared : cap);
  let filled = 0;
  for await (const chunk of body ?? []) {
    if (filled + chunk.length > bytes.length) throw new Error('too large');
    bytes.set(chunk, filled);
    filled += chunk.length;
  }
  return bytes.subarray(0, filled);
}

/** Null when the file is no longer there. Anything but one range with a start counts as no range. */
export async function mediaReply(file: string, size: number, range: string | null): Promise<Response | null> {
  if (!(await stat(file).catch(() => null))) return null;
  const [isRange, from, to] = /^bytes=(\d+)-(\d*)$/.exec(range ?? '') ?? [];
  const start = Number(from ?? 0);
  const wanted = to ? Number(to) : start + (isRange ? OPEN_RANGE_BYTES : size) - 1;
  const end = Math.min(wanted, size - 1);
  if (start > end) return new Response(null, { status: 416, headers: { 'content-range': `bytes */${size}` } });
  const headers = {
    'content-type': 'video/mp4',
    'accept-ranges': 'bytes',
    'content-length': String(end - start + 1),
    ...(isRange && { 'content-range': `bytes ${start}-${end}/${size}` }),
  };
  return new Response(streamOfFile(file, { start, end }), { status: isRange ? 206 : 200, headers });
}
