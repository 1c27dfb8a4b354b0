// Pages may not read the disk through file URLs, but for the files that a profile names.

import type { Profile } from '../../../desktop/desktop.ts';
import type { LogLine } from '../../kit/log-file.ts';
import { isFilePage, isFileUnder } from './trusted-pages.ts';

export interface AllowedFiles {
  dirs?: string[];
  files?: string[];
  platform?: NodeJS.Platform;
}

export function fileRequestAllowed(url: string, { dirs = [], files = [], platform = process.platform }: AllowedFiles) {
  // URL parsers drop leading blanks and ignore the case of a scheme, so " FILE:" has to count as a
  // file URL too. Other schemes are not judged here.
  if (!/^\s*file:/i.test(url)) return true;
  // With neither folders nor files named, both lists are empty and every file URL is refused.
  return dirs.some((dir) => isFileUnder(url, dir, platform)) || files.some((file) => isFilePage(url, file, platform));
}

export function restrictFileRequests(profile: Profile, allowed: AllowedFiles, log: LogLine): void {
  profile.allowRequests(({ url, typeName }) => {
    if (fileRequestAllowed(url, allowed)) return true;
    log(`[file] refused a ${typeName} request for a file that is not the app's`);
    return false;
  });
}
