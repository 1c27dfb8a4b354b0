// The export room over a real library, with a save dialog that takes whatever name is proposed.

import { mkdirSync, readdirSync, readFileSync } from 'node:fs';
import path from 'node:path';
import type { Desktop } from '../../src/desktop/desktop.ts';
import { createHelpers } from '../../src/desktop/helpers/helpers.ts';
import { createExports, type ExportDeps } from '../../src/main/export/export.ts';
import { createWorkshop } from '../../src/main/export/workshop/workshop.ts';
import type { ExportFormat, ExportKind } from '../../src/shared/export.ts';
import type { Preferences } from '../../src/shared/preferences.ts';
import type { ExportRequest } from '../../src/shared/requests/export.ts';
import { startRoom } from './documents-room.ts';
import { fakeDesktop, fakeWindow } from './fake-desktop.ts';
import { testPictures } from './pictures.ts';
import { type SopDraft, writeSop } from './sop-package.ts';
import { watchedFiles } from './watched-files.ts';

/**
 * Made once when the module loads. Rooms that don't pass a `workshop` of their own share this one
 * and the helpers behind it.
 */
export const sharedWorkshop = createWorkshop(createHelpers());

interface Options extends Partial<Pick<ExportDeps, 'translate' | 'workshop'>> {
  /** A real one, for PDFs. */
  printer?: Pick<Desktop, 'profiles' | 'windows'>;
}

/**
 * `given` is spread last into the dependencies, so a test's `translate` or `workshop` wins over
 * the defaults. `printer` is held apart because its two members belong inside `desktop`.
 */
export async function startExportRoom({ printer, ...given }: Options = {}) {
  const { desktop, home, from } = fakeDesktop();
  const window = fakeWindow();
  const room = await startRoom({ home });
  const out = desktop.life.folder('documents');
  // `folder` just joins a path, so the folder has to be made here before a file can be saved into
  // it.
  mkdirSync(out);
  const seen = { dismiss: false, revealed: [] as string[], lines: [] as string[] };
  const preferences: Preferences = {};
  // Reads `seen.dismiss` at the time of the call, so a test can turn it on between two exports;
  // null is the answer of a dismissed dialog.
  desktop.prompts.saveFile = async (_, { suggested }) => (seen.dismiss ? null : suggested);
  desktop.system.showInFolder = (file) => void seen.revealed.push(file);

  const exports = createExports({
    ...room,
    ...testPictures(),
    // Handlers go straight to the fake messages without the gate, which is how `cancel` reaches
    // them from the window's page.
    guardedHandle: (channel, handler) => desktop.messages.answer(channel, handler),
    desktop: { ...desktop, ...(printer && { profiles: printer.profiles, windows: printer.windows }) },
    files: watchedFiles((call) => room.set.onFileCall?.(call)),
    preferences: () => preferences,
    log: (line) => void seen.lines.push(line),
    translate: () => Promise.reject(new Error('No translation was expected.')),
    workshop: sharedWorkshop,
    ...given,
  });

  const ask = (format: ExportFormat, request: ExportRequest) => exports.exportSop(format, request, window);
  const cancel = (kind: ExportKind) => from(window.page).ask('export-cancel', kind);

  /** Puts the SOP into the library, and answers its id. */
  async function add(draft: SopDraft, stem = 'guide'): Promise<string> {
    // The stem alone decides the path, so several SOPs in one room need different stems.
    const { id } = await writeSop(path.join(room.root, `${stem}.ostrel`), draft);
    await room.library.index.refresh();
    return id;
  }

  /** The written file, and the pictures beside it. */
  async function exported(format: ExportFormat, request: ExportRequest) {
    const reply = await ask(format, request);
    // A refusal becomes a thrown error here; a test that expects one calls `ask` and looks at the
    // reply.
    if (!reply.ok) throw new Error(reply.error);
    const folder = reply.imagesFolder;
    // The folder's own order isn't promised, hence the sort. It compares names as text, so
    // "10.png" comes before "2.png".
    const beside = folder
      ? readdirSync(folder)
          .sort()
          .map((name) => readFileSync(path.join(folder, name)))
      : [];
    return { ...reply, name: path.basename(reply.path), bytes: readFileSync(reply.path), beside };
  }

  return { room, exports, window, out, seen, preferences, ask, cancel, add, exported };
}
