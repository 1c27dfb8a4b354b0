// Turns a file that the user opened from the system into a link for the page. An SOP from outside the library
// is opened for viewing only, under a token, so that the page never names a path of its own choosing.

import path from 'node:path';
import { PROCESS_ENDING, SOP_ENDING } from '../../../shared/file-endings.ts';
import type { DeepLink } from '../../../shared/requests/shell.ts';
import type { Run } from '../run.ts';
import { placeInLibrary, vetLoosePath } from './file-association.ts';

const LOOSE_OPENS_MAX = 64;

export const isLooseToken = (token: string): boolean => /^loose_\d+_\d+_\d+$/.test(token);

export interface OpenFileDeps {
  run: Pick<Run, 'log' | 'clock' | 'platform'>;
  libraryRoot(): string;
  /** The id under which the library opens this one of its packages; null when the package cannot be read. */
  idOfPackage(file: string): Promise<string | null>;
}

export function createFileOpener({ run: { log, clock, platform }, libraryRoot, idOfPackage }: OpenFileDeps) {
  const looseOpens = new Map<string, string>();
  let looseCount = 0;

  function openLoose(file: string): DeepLink {
    const token = `loose_${process.pid}_${clock.now()}_${++looseCount}`;
    looseOpens.set(token, file);
    const [oldest] = looseOpens.keys();
    if (oldest && looseOpens.size > LOOSE_OPENS_MAX) looseOpens.delete(oldest);
    log(`[open-file] loose view-only open: ${token}`);
    return { action: 'open-path', params: { token } };
  }

  async function openSop(file: string): Promise<DeepLink> {
    const root = libraryRoot();
    const names = placeInLibrary(file, root, platform);
    if (!names) return openLoose(file);
    const id = (await idOfPackage(path.join(root, ...names))) ?? path.basename(file).replace(SOP_ENDING, '');
    log(`[open-file] in-library open: ${id}`);
    return { action: 'open-doc', params: { id } };
  }

  function openProcess(file: string): DeepLink {
    const names = placeInLibrary(file, libraryRoot(), platform);
    if (!names) {
      log('[open-file] process outside the library — not opened');
      return { action: 'open-process-outside', params: {} };
    }
    const slug = path.basename(file).replace(PROCESS_ENDING, '');
    log(`[open-file] in-library process open: ${slug}`);
    return { action: 'open-process', params: { slug, folderRel: names.slice(0, -1).join('/') } };
  }

  return {
    /** A file that is refused gives a link, too: the page says why nothing opens. */
    async linkFor(rawPath: string): Promise<DeepLink> {
      const isProcess = PROCESS_ENDING.test(rawPath);
      const vetted = vetLoosePath(rawPath, isProcess ? PROCESS_ENDING : SOP_ENDING);
      if (vetted.ok) return isProcess ? openProcess(vetted.safePath) : openSop(vetted.safePath);
      log(`[open-file] ${isProcess ? 'process refused' : 'refused'} (${vetted.reason}): ${rawPath}`);
      return { action: 'open-refused', params: { reason: vetted.reason } };
    },
    looseOpenPath: (token: string): string | null => looseOpens.get(token) ?? null,
  };
}
