// A profile is a set of pages that share storage, a request filter and the program's scheme handlers.

import { type FileHandle, open, readFile } from 'node:fs/promises';
import type { IncomingMessage, ServerResponse } from 'node:http';
import path from 'node:path';
import { pipeline } from 'node:stream/promises';
import { errorMessage } from '../../shared/errors.ts';
import { programUrl } from '../../shared/page-address.ts';
import type { PageRequest, Profile, SchemeGrant } from '../desktop.ts';
import { type PageServer, type Route, sendWebResponse, startPageServer, toWebRequest } from './page-server.ts';

/** The runtime's side of a profile. */
export interface ProfileHost extends Profile {
  server(): Promise<PageServer>;
  /** Asks the program's filter. Without a filter everything but a file passes. */
  allows(request: PageRequest): boolean;
  /** Where each page's bridge takes and hands out its parcels, by page id. */
  parcelDesks: Map<string, Route>;
  readonly permissionsRefused: boolean;
  close(): void;
}

export interface ProfileDeps {
  /**
   * Asked while a request is handled, so a grant declared after the profile was made still counts.
   */
  grantOf(scheme: string): SchemeGrant | undefined;
  icon: string;
  log(line: string): void;
}

type SchemeRoute = (url: string, request: IncomingMessage, response: ServerResponse) => Promise<void>;

/**
 * The page id and the parcel's name follow. "/.parcels/7/abc" splits into "", ".parcels", "7" and
 * "abc", so part 2 picks the desk, and the desk itself takes the last part.
 */
export const PARCEL_PATH = '/.parcels/';
const FILE_NOT_FOUND = -6;
const FILE_TYPES: Record<string, string> = {
  '.avif': 'image/avif',
  '.bmp': 'image/bmp',
  '.gif': 'image/gif',
  '.jpeg': 'image/jpeg',
  '.jpg': 'image/jpeg',
  '.png': 'image/png',
  '.webp': 'image/webp',
};

const purposeOf = ({ headers }: IncomingMessage) => String(headers['sec-fetch-dest'] ?? 'other');

export function createProfile({ grantOf, icon, log }: ProfileDeps): ProfileHost {
  const schemes = new Map<string, SchemeRoute>();
  const parcelDesks = new Map<string, Route>();
  let decide = (request: PageRequest) => !request.url.startsWith('file:');
  let replacedHeaders: Record<string, string> = {};
  let permissionsRefused = false;
  let server: Promise<PageServer> | undefined;

  function allows(request: PageRequest): boolean {
    // A filter that throws has not agreed, so it counts as a refusal.
    try {
      return decide(request);
    } catch {
      return false;
    }
  }

  const route: Route = async (request, response) => {
    const url = programUrl(request.url ?? '');
    // An address that cannot be parsed leaves the scheme empty, so it matches no named handler and
    // ends in a 403.
    const { protocol = '', pathname = '' } = URL.parse(url) ?? {};
    const scheme = protocol.slice(0, -1);
    const answer = schemes.get(scheme);
    const purpose = purposeOf(request);
    const sameOrigin = request.headers['sec-fetch-site'] === 'same-origin';

    // Parcels and the icon are answered before the filter is asked, so a strict filter cannot cut
    // a page off from its bridge.
    if (answer && sameOrigin && pathname.startsWith(PARCEL_PATH)) {
      const desk = parcelDesks.get(pathname.split('/')[2] ?? '');
      return desk ? desk(request, response) : refuse(response, 404);
    }
    // The browser takes a window's icon from here.
    if (answer && pathname === '/favicon.ico') {
      const picture = await readFile(icon);
      return void response.writeHead(200, { 'content-type': 'image/png' }).end(picture);
    }
    // Documents have been judged already, where a refusal leaves the page as it was: see navigation.ts.
    const isDocument = request.headers['sec-fetch-mode'] === 'navigate';
    if (!isDocument && !allows({ url, type: 'other', typeName: purpose })) return refuse(response, 403);
    const grant = grantOf(scheme);
    // The same origin needs no grant for pictures, styles and the like. A browser sends "empty" as
    // the purpose of fetch(), which needs fetchable even there; from another origin cors is needed
    // as well. A service worker's script is refused below in either case.
    const reachable = isDocument || ((sameOrigin || grant?.cors) && (purpose !== 'empty' || grant?.fetchable));
    if (!answer || !reachable || purpose === 'serviceworker') return refuse(response, 403);
    if (grant?.cors) response.setHeader('access-control-allow-origin', '*');
    await answer(url, request, response);
  };

  return {
    allows,
    parcelDesks,
    get permissionsRefused() {
      return permissionsRefused;
    },
    server() {
      // The promise is kept, not the server, so calls that come during the start share one server.
      server ??= startPageServer(route, (error) => log(`a page's request failed: ${errorMessage(error)}`));
      return server;
    },
    // Without a started server there is nothing to close. Nobody waits for the closing, so a
    // failure is dropped here rather than left unhandled.
    close: () => void server?.then((started) => started.close()).catch(() => {}),
    allowRequests(filter) {
      // The new filter replaces the old one whole, the built-in refusal of file addresses
      // included.
      decide = filter;
    },
    replaceHeaders(headers) {
      replacedHeaders = headers;
    },
    refusePermissions() {
      permissionsRefused = true;
    },
    serve(scheme, answer) {
      schemes.set(scheme, async (url, request, response) => {
        // The replaced headers are read for each answer, so replaceHeaders also reaches schemes
        // that were served earlier.
        await sendWebResponse(await answer(toWebRequest(url, request, response)), response, replacedHeaders);
      });
    },
    serveFiles(scheme, find) {
      schemes.set(scheme, async (url, request, response) => {
        // The file may vanish between the finding and the opening, so a failed opening asks find
        // once more. After the second miss the page gets a 404.
        for (let looks = 0; looks < 2; looks++) {
          const found = await find(url, purposeOf(request));
          if ('error' in found) return refuse(response, found.error === FILE_NOT_FOUND ? 404 : 500);
          const file = await open(found.path).catch(() => null);
          if (file) return sendFile(file, found.path, response, replacedHeaders);
        }
        refuse(response, 404);
      });
    },
  };
}

function refuse(response: ServerResponse, status: number): void {
  response.writeHead(status).end();
}

async function sendFile(file: FileHandle, name: string, response: ServerResponse, over: Record<string, string>) {
  response.setHeader('content-type', FILE_TYPES[path.extname(name).toLowerCase()] ?? 'application/octet-stream');
  // A file may change under its name, and no copy of somebody's picture belongs in the browser's cache.
  response.setHeader('cache-control', 'no-store');
  // Headers given to writeHead win over those set before, so the program's replacements can change
  // even the type and the caching. The pipeline closes the file at the end, and also when the page
  // hangs up early.
  await pipeline(file.createReadStream(), response.writeHead(200, over));
}
