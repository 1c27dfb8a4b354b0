// The one store of models. Callers ask by folder name and get a checked folder, or one sentence that says why not.
// Downloads run one at a time in the background; a model that somebody asked for goes first.

import type { Clock } from '../../shared/clock.ts';
import { errorMessage } from '../../shared/errors.ts';
import { diskSentenceFor } from '../kit/disk-sentences.ts';
import type { LogLine } from '../kit/log-file.ts';
import { downloadChecked, sizeOf } from './hub-download.ts';
import { createModelFolder, type ModelFolder } from './model-folder.ts';
import type { ModelRow } from './model-rows.ts';

export type ModelAnswer = { ok: true; folder: string } | { ok: false; error: string; downloading: boolean };

export interface ModelsDeps {
  rows: readonly ModelRow[];
  /** Looked at first, and never written. */
  shippedDir: string;
  ownDir: string;
  /** The hub's address; null when nothing may be fetched. */
  hub: string | null;
  fetch: typeof fetch;
  clock: Clock;
  log: LogLine;
}

interface Model {
  row: ModelRow;
  shipped: ModelFolder;
  own: ModelFolder;
  percent: number;
  isAskedFor: boolean;
  /** Why the last download failed. */
  failure: string | null;
}

export type Models = ReturnType<typeof createModels>;

const refusal = (error: string, downloading = false): ModelAnswer => ({ ok: false, error, downloading });

export function createModels(deps: ModelsDeps) {
  const { hub, log } = deps;
  const models = deps.rows.map((row): Model => {
    const [shipped, own] = [createModelFolder(deps.shippedDir, row), createModelFolder(deps.ownDir, row)];
    return { row, shipped, own, percent: 0, isAskedFor: false, failure: null };
  });
  const listeners = new Set<(name: string) => void>();
  /** Those that wait, and the one that is being fetched. */
  const wanted = new Set<Model>();
  let running: { model: Model; stop: AbortController } | null = null;

  function named(name: string): Model {
    const model = models.find(({ row }) => row.folder === name);
    if (!model) throw new Error(`There is no model named ${name}.`);
    return model;
  }

  function tell({ row }: Model): void {
    for (const listener of [...listeners]) listener(row.folder);
  }

  const unreachable = ({ row, own }: Model) =>
    `Ostrel couldn’t download the ${row.title} from ${URL.parse(hub ?? '')?.host ?? 'huggingface.co'}. ` +
    `Connect to the internet and try again, or put its files in ${own.path}.`;

  const underWay = ({ row, percent }: Model) => refusal(`The ${row.title} is still downloading (${percent} %).`, true);

  /** Null when a download would help. */
  async function onDisk({ row, shipped, own }: Model): Promise<ModelAnswer | null> {
    const inShipped = await shipped.inspect();
    if (inShipped.missing.length + inShipped.foreign.length === 0) return { ok: true, folder: shipped.path };
    const { missing, foreign } = await own.inspect();
    if (!foreign[0]) return missing.length === 0 ? { ok: true, folder: own.path } : null;
    return refusal(`${own.pathOf(foreign[0])} is not the file that the ${row.title} needs. Replace or remove it.`);
  }

  async function fetchMissing(model: Model, from: string, signal: AbortSignal): Promise<void> {
    if (await onDisk(model)) return;
    const { row, own } = model;
    const { missing } = await own.inspect();
    let before = 0;
    function onBytes(bytes: number): void {
      const percent = Math.min(99, Math.floor((100 * (before + bytes)) / row.bytes));
      if (percent === model.percent) return;
      model.percent = percent;
      tell(model);
    }
    for (const file of row.files) {
      if (missing.includes(file)) {
        await own.add(file, (temporary) => downloadChecked({ ...deps, hub: from, signal, onBytes }, file, temporary));
      }
      before += await sizeOf(own.pathOf(file));
    }
    log(`[models] ${row.folder} has arrived`);
  }

  async function fetchNext(): Promise<void> {
    const model = [...wanted].find(({ isAskedFor }) => isAskedFor) ?? [...wanted][0];
    if (running?.model.isAskedFor === false && model?.isAskedFor) running.stop.abort();
    if (running || !model || hub === null) return;
    const stop = new AbortController();
    running = { model, stop };
    model.failure = await fetchMissing(model, hub, stop.signal).then(
      () => null,
      (error) => {
        if (stop.signal.aborted) return null;
        log(`[models] ${model.row.folder} could not be fetched: ${errorMessage(error)}`);
        return diskSentenceFor(error) ?? unreachable(model);
      },
    );
    // One that had to give way stays wanted, and goes on later from where it is.
    if (!stop.signal.aborted) wanted.delete(model);
    running = null;
    tell(model);
    void fetchNext();
  }

  /** How things stand; fetches nothing. */
  async function status(name: string): Promise<ModelAnswer> {
    const model = named(name);
    if (wanted.has(model) && model.percent > 0) return underWay(model);
    const found = await onDisk(model);
    return found ?? (wanted.has(model) ? underWay(model) : refusal(model.failure ?? unreachable(model)));
  }

  /** Has a missing model fetched, also after a failure, and answers without waiting for it. */
  async function ask(name: string): Promise<ModelAnswer> {
    const model = named(name);
    const found = await onDisk(model);
    if (found || hub === null) return found ?? refusal(unreachable(model));
    model.isAskedFor = true;
    wanted.add(model);
    void fetchNext();
    return underWay(model);
  }

  /** Tells of progress, arrival and failure. Gives the function that ends the listening. */
  function onChange(listener: (name: string) => void): () => void {
    listeners.add(listener);
    return () => void listeners.delete(listener);
  }

  /** Asks, and waits until the model is there or can't be had. A cancel throws the signal's reason; the download goes on. */
  async function waitFor(name: string, options: { signal?: AbortSignal; onProgress?(sentence: string): void } = {}) {
    const { signal, onProgress } = options;
    let changed = Promise.withResolvers<void>();
    const wake = () => changed.resolve();
    const stopListening = onChange(wake);
    signal?.addEventListener('abort', wake);
    try {
      for (let answer = await ask(name); ; answer = await status(name)) {
        signal?.throwIfAborted();
        if (answer.ok || !answer.downloading) return answer;
        onProgress?.(answer.error);
        await changed.promise;
        changed = Promise.withResolvers();
      }
    } finally {
      stopListening();
      signal?.removeEventListener('abort', wake);
    }
  }

  /** Fetches those that nearly everybody will need. Files that are there are not hashed before somebody asks. */
  async function fetchUnasked(): Promise<void> {
    for (const model of hub === null ? [] : models.filter(({ row }) => row.unasked)) {
      const sizes = await Promise.all(model.row.files.map((file) => sizeOf(model.own.pathOf(file))));
      if (sizes.includes(0)) wanted.add(model);
    }
    void fetchNext();
  }

  function stop(): void {
    wanted.clear();
    running?.stop.abort();
  }

  return { ask, status, waitFor, onChange, fetchUnasked, stop };
}
