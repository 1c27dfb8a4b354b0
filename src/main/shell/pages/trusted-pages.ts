// Tests that recognise the program's own pages by their URLs.

import path from 'node:path';
import { fileURLToPath } from 'node:url';
import { APP_ORIGIN } from './app-scheme.ts';

/** `URL.origin` is "null" for every scheme that the web does not know, so it is put together here. */
export function isOnOrigin(address: string, origin: string): boolean {
  const url = URL.parse(address);
  return url !== null && `${url.protocol}//${url.host}` === origin;
}

/** Query and fragment do not count. */
export function isSchemePage(address: string, origin: string, page: string): boolean {
  return isOnOrigin(address, origin) && URL.parse(address)?.pathname === `/${page}`;
}

/** The one page of the main window and the pop-outs. */
export const isRendererPage = (address: string): boolean => isSchemePage(address, APP_ORIGIN, 'index.html');

export const isRendererAsset = (address: string): boolean => isOnOrigin(address, APP_ORIGIN);

const pathsOf = (platform: NodeJS.Platform) => (platform === 'win32' ? path.win32 : path.posix);

/** A path as the platform compares it. */
function comparable(file: string, platform: NodeJS.Platform): string {
  const resolved = pathsOf(platform).resolve(file);
  return platform === 'win32' ? resolved.toLowerCase() : resolved;
}

function fileOf(address: string, platform: NodeJS.Platform): string | null {
  try {
    return comparable(fileURLToPath(address, { windows: platform === 'win32' }), platform);
  } catch {
    return null;
  }
}

export function isFilePage(address: string, file: string, platform: NodeJS.Platform): boolean {
  return fileOf(address, platform) === comparable(file, platform);
}

/** A folder is not under itself. */
export function isFileUnder(address: string, folder: string, platform: NodeJS.Platform): boolean {
  const { join, sep } = pathsOf(platform);
  return fileOf(address, platform)?.startsWith(join(comparable(folder, platform), sep)) ?? false;
}
