// The scheme of the hidden pages that run a model. Each such profile answers it for itself, from the three kinds of
// file named here; the main window's profile does not answer it at all.

import { createReadStream } from 'node:fs';
import { stat } from 'node:fs/promises';
import { createRequire } from 'node:module';
import path from 'node:path';
import type { SchemeGrant } from '../../../desktop/desktop.ts';
import { RUNTIME_PATHS } from '../../../shared/local-models.ts';
import { contentTypeOf } from './app-scheme.ts';

export const RESOURCE_SCHEME: SchemeGrant = { name: 'ostrel-res', fetchable: true };

const CHUNK_BYTES = 2 ** 20;
const BUILT_NAME = /^\/(?:[a-z-]+\.html|assets\/[\w-][\w.-]*\.js)$/;

/** One of the inference runtime's two files; null for any other path. */
export function runtimeFile(pathname: string): string | null {
  if (pathname !== RUNTIME_PATHS.mjs && pathname !== RUNTIME_PATHS.wasm) return null;
  const library = createRequire(import.meta.url).resolve('@huggingface/transformers');
  return createRequire(library).resolve(`onnxruntime-web/${path.posix.basename(pathname)}`);
}

/** A page or script of one build, such as dist/pages/video-engine; null for any other path. */
export function builtFile(buildDir: string, pathname: string): string | null {
  return BUILT_NAME.test(pathname) ? path.join(buildDir, pathname) : null;
}

/** The file is opened by the first read and closed with the stream, so an answer that nobody takes holds nothing. */
export function streamOfFile(file: string, range: { start?: number; end?: number } = {}): ReadableStream<Uint8Array> {
  let chunks: AsyncIterator<Uint8Array> | undefined;
  return new ReadableStream<Uint8Array>(
    {
      async pull(stream) {
        chunks ??= createReadStream(file, { ...range, highWaterMark: CHUNK_BYTES })[Symbol.asyncIterator]();
        const { done, value } = await chunks.next();
        if (done) stream.close();
        else stream.enqueue(value);
      },
      cancel: async () => void (await chunks?.return?.()),
    },
    { highWaterMark: 0 },
  );
}

/** An empty 404 without such a file. */
export async function fileReply(file: string | null, headers: Record<string, string> = {}): Promise<Response> {
  const found = file === null ? null : await stat(file).catch(() => null);
  if (file === null || !found?.isFile()) return new Response(null, { status: 404 });
  const about = { 'content-type': contentTypeOf(file), 'content-length': String(found.size) };
  return new Response(streamOfFile(file), { headers: { ...about, ...headers } });
}
