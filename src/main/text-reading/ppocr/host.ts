// The text reader's own process. Its pictures overlap, but for the model that needs the most room: see `ppocr.ts`.

import path from 'node:path';
import type { HelperPort } from '../../../desktop/desktop.ts';
import { errorMessage } from '../../../shared/errors.ts';
import { fieldsOf, integerOrNull, listOf, textOr, textOrNull } from '../../../shared/plain.ts';
import { assessScreen } from '../clarity.ts';
import { readLines } from '../readings.ts';
import { decodeRgb } from '../rgb.ts';
import { readsWarmUp, WARM_PNG } from '../warm-up.ts';
import type { PpOcr } from './ppocr.ts';

const MAX_ERROR_LENGTH = 200;

/** Whether Windows' own runtime libraries were loaded from beside the inference runtime; an older pair crashes it. */
export function runtimeModules(loaded: string[]): { local: boolean; modules: string[] } {
  const named = (pattern: RegExp) => loaded.filter((file) => pattern.test(path.win32.basename(file)));
  const [own, system] = [named(/^onnxruntime\.dll$/i), named(/^(msvcp140|vcruntime140).*\.dll$/i)];
  const modules = [...own, ...system];
  const folders = new Set(modules.map((file) => path.win32.dirname(file).toLowerCase()));
  return { local: own.length > 0 && system.length > 0 && folders.size === 1, modules };
}

function runtimeNote(): string[] {
  if (process.platform !== 'win32') return [];
  const { local, modules } = runtimeModules(listOf(fieldsOf(process.report.getReport()).sharedObjects).map(String));
  return [`runtime ${local ? 'app-local' : 'NOT app-local'}: ${modules.join(' | ')}`];
}

/** The fetched models, if they read the test picture; else those that came with the program. */
async function load(folder: string | null, threads: number): Promise<{ reader: PpOcr; notes: string[] }> {
  const { bundledModels, createPpOcr, fetchedModels } = await import('./ppocr.ts');
  const notes = runtimeNote();
  if (folder) {
    try {
      const reader = await createPpOcr(await fetchedModels(folder), threads);
      if (readsWarmUp((await reader.read(WARM_PNG)).lines)) return { reader, notes };
      await reader.close();
      notes.push('the fetched models did not read the test image');
    } catch (error) {
      notes.push(`the fetched models did not load: ${errorMessage(error).slice(0, MAX_ERROR_LENGTH)}`);
    }
  }
  const reader = await createPpOcr(await bundledModels(), threads);
  return { reader, notes: [...notes, 'reading with the bundled models'] };
}

export function serve(port: HelperPort): void {
  let loading: ReturnType<typeof load> | undefined;

  async function handle(request: unknown): Promise<unknown> {
    const { op, dir, threads, file, lines } = fieldsOf(request);
    if (op === 'init') {
      loading ??= load(textOrNull(dir), integerOrNull(threads) ?? 1);
      return (await loading).notes;
    }
    if (op !== 'read' && op !== 'assess') throw new Error('unknown request');
    if (!textOrNull(file)) throw new Error('no image named');
    // Another engine has read it, and only the measuring is left.
    if (op === 'assess') return assessScreen(await decodeRgb(textOr(file)), readLines(lines));
    if (!loading) throw new Error('the text reader is not started');
    return (await loading).reader.read(textOr(file));
  }

  port.onMessage((request) => {
    const { id } = fieldsOf(request);
    handle(request).then(
      (result) => port.post({ id, result }),
      (error) => port.post({ id, error: errorMessage(error).slice(0, MAX_ERROR_LENGTH) }),
    );
  });
}
