// A model's folder on this computer: which of its files are sound, and the receipt of those that were downloaded.

import fs from 'node:fs/promises';
import path from 'node:path';
import { fieldsOf, textOrNull } from '../../shared/plain.ts';
import { retryBusy } from '../kit/busy-retry.ts';
import { digestOf } from '../kit/file-digest.ts';
import { createStateFile } from '../kit/state-file.ts';
import type { ModelFile, ModelRow } from './model-rows.ts';

const RECEIPT = '.receipt.json';

export interface FolderState {
  /** Not there, or downloaded by us and damaged since. */
  missing: ModelFile[];
  /** Put there by hand, and not the expected file. It is neither used nor overwritten. */
  foreign: ModelFile[];
}

export type ModelFolder = ReturnType<typeof createModelFolder>;

export function createModelFolder(root: string, row: ModelRow) {
  const folder = path.join(root, row.folder);
  const receipt = createStateFile(path.join(folder, RECEIPT), { read: (stored) => fieldsOf(stored) });
  /** Hundreds of megabytes are hashed once for each state of a file, not at every asking. */
  const digests = new Map<string, Promise<string | null>>();
  const pathOf = (file: ModelFile) => path.join(folder, file.name);

  async function digestNow(file: ModelFile): Promise<string | null> {
    const stats = await fs.stat(pathOf(file)).catch(() => null);
    if (!stats) return null;
    const state = [file.name, stats.size, stats.mtimeMs, stats.ctimeMs].join();
    const digest = digests.get(state) ?? digestOf(pathOf(file)).catch(() => 'unreadable');
    digests.set(state, digest);
    return digest;
  }

  async function inspect(): Promise<FolderState> {
    const state: FolderState = { missing: [], foreign: [] };
    for (const file of row.files) {
      const digest = await digestNow(file);
      const received = textOrNull(receipt.get()[file.name]);
      if (digest === null) state.missing.push(file);
      else if (digest !== (file.sha256 ?? received ?? digest)) state[received ? 'missing' : 'foreign'].push(file);
    }
    return state;
  }

  /** `download` fills the temporary and gives its digest. */
  async function add(file: ModelFile, download: (temporary: string) => Promise<string>): Promise<void> {
    const temporary = `${pathOf(file)}.part`;
    await fs.mkdir(path.dirname(temporary), { recursive: true });
    const digest = await download(temporary);
    const wasPutByHand = !receipt.get()[file.name] && (await digestNow(file)) !== null;
    if (wasPutByHand) return fs.rm(temporary, { force: true });
    await receipt.set({ ...receipt.get(), [file.name]: digest });
    await retryBusy(() => fs.rename(temporary, pathOf(file)));
  }

  return { path: folder, pathOf, inspect, add };
}
