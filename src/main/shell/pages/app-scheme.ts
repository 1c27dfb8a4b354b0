// The program serves its own pages under a scheme of its own; no page is ever loaded from a file URL.
// Everything refused gets the same empty answer, so a page learns nothing about the disk from it.

import { lstat, readFile } from 'node:fs/promises';
import path from 'node:path';
import type { Profile, SchemeGrant } from '../../../desktop/desktop.ts';
import type { LogLine } from '../../kit/log-file.ts';

const SCHEME = 'ostrel-app';
export const APP_ORIGIN = `${SCHEME}://app`;
export const SETUP_ORIGIN = `${SCHEME}://setup`;
export const RENDERER_INDEX_URL = `${APP_ORIGIN}/index.html`;

export const APP_SCHEME: SchemeGrant = { name: SCHEME, fetchable: true };

const CONTENT_TYPES = new Map(
  Object.entries({
    '.html': 'text/html; charset=utf-8',
    '.js': 'text/javascript; charset=utf-8',
    '.mjs': 'text/javascript; charset=utf-8',
    '.css': 'text/css; charset=utf-8',
    '.json': 'application/json; charset=utf-8',
    '.txt': 'text/plain; charset=utf-8',
    '.svg': 'image/svg+xml',
    '.png': 'image/png',
    '.jpg': 'image/jpeg',
    '.jpeg': 'image/jpeg',
    '.gif': 'image/gif',
    '.webp': 'image/webp',
    '.ico': 'image/x-icon',
    '.woff2': 'font/woff2',
    '.woff': 'font/woff',
    '.ttf': 'font/ttf',
    '.otf': 'font/otf',
    '.wasm': 'application/wasm',
    '.mp4': 'video/mp4',
    '.webm': 'video/webm',
    '.mp3': 'audio/mpeg',
    '.wav': 'audio/wav',
  }),
);

export function contentTypeOf(file: string): string {
  // Only the last extension counts, in any case: "A.PNG" gives image/png. With nosniff set in
  // respond, an unknown extension stays a plain byte stream to the page.
  return CONTENT_TYPES.get(path.extname(file).toLowerCase()) ?? 'application/octet-stream';
}

/** The path of a URL, decoded; null when a name in it is empty, hidden, or could lead elsewhere. */
function plainPath({ pathname }: URL): string | null {
  try {
    // Decoding comes before the split, so an escaped slash is judged as a real one: "/a%2F..%2Fb"
    // becomes "a/../b", and its piece ".." is refused.
    const name = decodeURIComponent(pathname).replace(/^\/+/, '');
    // The leading dot covers "." and ".." as well as hidden names. A backslash would separate
    // folders on Windows. The bare path "/" leaves one empty piece, so no index page is implied.
    const isPlain = (piece: string) => piece !== '' && !piece.startsWith('.') && !/[\0\\]/.test(piece);
    return name.split('/').every(isPlain) ? name : null;
  } catch {
    // decodeURIComponent throws on a malformed escape, which is then refused like any other bad
    // name.
    return null;
  }
}

function fileFor(address: string, appFolder: string): string | null {
  const url = URL.parse(address);
  const name = url?.protocol === `${SCHEME}:` ? plainPath(url) : null;
  if (name === null) return null;
  // The two hosts share one tree: "app" with "setup/x.js" and "setup" with "x.js" name the same
  // file.
  if (url?.host === 'app') return path.join(appFolder, 'dist', 'pages', name);
  return url?.host === 'setup' ? path.join(appFolder, 'dist', 'pages', 'setup', name) : null;
}

async function respond({ url, method }: Request, appFolder: string): Promise<Response> {
  if (method !== 'GET' && method !== 'HEAD') return new Response(null, { status: 405 });
  const file = fileFor(url, appFolder);
  // lstat does not follow a link in the last place, so such a link is no regular file and gets a
  // 404, as does a missing file.
  const found = file === null ? null : await lstat(file).catch(() => null);
  if (file === null || !found?.isFile()) return new Response(null, { status: 404 });

  const headers = {
    'content-type': contentTypeOf(file),
    'x-content-type-options': 'nosniff',
    'cache-control': 'no-cache',
  };
  if (method === 'HEAD') return new Response(null, { headers: { ...headers, 'content-length': String(found.size) } });
  const body = await readFile(file).catch(() => null);
  // The file may vanish between lstat and the read, hence the second 404. An empty file still
  // yields a Buffer, which is truthy, so it is served.
  return body ? new Response(body, { headers }) : new Response(null, { status: 404 });
}

export function serveAppScheme(profile: Profile, appFolder: string, log: LogLine): void {
  profile.serve(SCHEME, async (request) => {
    const response = await respond(request, appFolder);
    // The line leaves the address out and gives only the method and the status.
    if (!response.ok) log(`[app-scheme] refused ${request.method} (${response.status})`);
    return response;
  });
}
