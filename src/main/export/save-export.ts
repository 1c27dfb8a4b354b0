// The end of every export: ask where, make the file, write it safely, show it.

import path from 'node:path';
import type { Desktop, DeskWindow } from '../../desktop/desktop.ts';
import type { Exported, ExportFormat, ExportResult } from '../../shared/export.ts';
import { failure } from '../../shared/reply.ts';
import { stopIfCancelled } from '../kit/cancelled.ts';
import { plainSentenceFor } from '../kit/disk-sentences.ts';
import type { Files } from '../kit/files.ts';
import { writeFileSafely } from '../kit/write-file.ts';
import { type MarkdownBundle, writeMarkdownBundle } from './markdown/bundle.ts';

export interface ExportDestination {
  /** Whose dialog it is. */
  owner: DeskWindow | null;
  /** Of the proposed name. */
  stem: string;
  format: ExportFormat;
  openFolder: boolean;
  /** What the dialog calls this kind of file. */
  kindName?: string;
}

/** The bytes of a file, or for Markdown a function of the name that its pictures' folder will have. */
export type FileContent = Uint8Array | ((imagesFolder: string) => MarkdownBundle);

export interface SaveDeps {
  desktop: Pick<Desktop, 'life' | 'prompts' | 'system'>;
  files: Files;
}

const KIND_NAMES = Object.freeze({ pdf: 'PDF Document', docx: 'Word Document', html: 'HTML Document', md: 'Markdown' });

export function createExportSaver({ desktop, files }: SaveDeps) {
  async function write(file: string, content: FileContent, signal: AbortSignal): Promise<Exported> {
    const beforeRename = () => stopIfCancelled(signal);
    if (content instanceof Uint8Array) {
      await writeFileSafely(file, content, { files, beforeRename });
      return { path: file };
    }
    return writeMarkdownBundle(file, content, signal, files).catch((error: unknown) => {
      throw new Error(`Markdown export failed: ${plainSentenceFor(error)}`);
    });
  }

  function reveal(file: string): void {
    try {
      desktop.system.showInFolder(file);
    } catch {
      // The file is written all the same.
    }
  }

  /** `make` runs only once a place is chosen. When it throws or is cancelled, nothing is written. */
  return async function saveExport(
    { owner, stem, format, openFolder, kindName = KIND_NAMES[format] }: ExportDestination,
    signal: AbortSignal,
    make: () => Promise<FileContent>,
  ): Promise<ExportResult> {
    if (!owner || owner.destroyed) return failure('No window to own the save dialog');
    const file = await desktop.prompts.saveFile(owner, {
      suggested: path.join(desktop.life.folder('documents'), `${stem}.${format}`),
      kinds: [
        { name: kindName, extensions: [format] },
        { name: 'All Files', extensions: ['*'] },
      ],
    });
    if (!file) return { ok: false, canceled: true };
    stopIfCancelled(signal);
    const written = await write(file, await make(), signal);
    if (openFolder) reveal(file);
    return { ok: true, ...written };
  };
}
