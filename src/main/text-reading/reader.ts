// The room's door: a reader that turns picture files into their lines of text. PP-OCR reads on every system; a Mac
// that has the program `ostrel-ocr` uses that. Whoever makes a reader closes it.

import { statSync } from 'node:fs';
import path from 'node:path';
import { finiteOrNull, type PlainRecord } from '../../shared/plain.ts';
import type { ScreenReading } from '../../shared/reading.ts';
import { stopIfCancelled } from '../kit/cancelled.ts';
import { digestOf } from '../kit/file-digest.ts';
import { createLruCache } from '../kit/lru-cache.ts';
import { createHelperOcr, HELPERS, type HelperOcr } from './mac/helper-pool.ts';
import { createPpClient, type PpClient, type PpClientDeps } from './ppocr/client.ts';
import { downReading, failedReading, readLines } from './readings.ts';

export interface ReadOptions {
  signal?: AbortSignal;
  /** Told before and after the reader's warm-up. */
  onPrepare?(state: { preparing: boolean }): void;
}

const KNOWN_BYTES = 64 * 2 ** 20;

type OnEach = (done: number) => void;

export interface TextReader {
  /** How many pictures a call should bring to keep the reader busy. */
  batch: number;
  /**
   * One reading for each file; a picture that was not read has an `error`. No files: only warms the reader.
   * Fails only when cancelled. The files must be pictures that this program made or cleaned.
   */
  read(files: readonly string[], onEach?: OnEach, options?: ReadOptions): Promise<ScreenReading[]>;
  close(): void;
}

interface Engine extends Pick<TextReader, 'batch' | 'close'> {
  /** What it reads with. Another one may find more on a picture. */
  models(): Promise<string | null>;
  warm(signal?: AbortSignal): Promise<string | null>;
  read(files: readonly string[], onEach?: OnEach, signal?: AbortSignal): Promise<ScreenReading[]>;
}

const sizeOf = (reading: ScreenReading) => 2 * JSON.stringify(reading).length;

function readerOver({ batch, close, ...engine }: Engine): TextReader {
  /** By the picture and the models: whoever edits an SOP again, or exports it, doesn't wait for it a second time. */
  const known = createLruCache<string, ScreenReading>({ maxBytes: KNOWN_BYTES, sizeOf });
  const keyOf = async (digest: string) => `${digest} ${await engine.models()}`;

  async function readNew(files: readonly string[], onEach?: OnEach, { signal, onPrepare }: ReadOptions = {}) {
    onPrepare?.({ preparing: true });
    const failure = await engine.warm(signal);
    onPrepare?.({ preparing: false });
    stopIfCancelled(signal);
    if (failure === null) return engine.read(files, onEach, signal);
    return files.map((_, at) => {
      onEach?.(at + 1);
      return downReading(failure);
    });
  }

  async function read(files: readonly string[], onEach?: OnEach, options?: ReadOptions): Promise<ScreenReading[]> {
    stopIfCancelled(options?.signal);
    const digests = await Promise.all(files.map((file) => digestOf(file).catch(() => '')));
    const kept = await Promise.all(digests.map(async (digest) => known.get(await keyOf(digest)) ?? []));
    const readings = kept.flat();
    if (files.length > 0 && readings.length === files.length) {
      for (const at of files.keys()) onEach?.(at + 1);
      return readings;
    }
    const fresh = await readNew(files, onEach, options);
    for (const [at, reading] of fresh.entries())
      if (digests[at] && !reading.error) known.set(await keyOf(digests[at]), reading);
    return fresh;
  }
  return { batch, read, close };
}

export function createPpReader(client: PpClient): TextReader {
  async function read(files: readonly string[], onEach?: OnEach, signal?: AbortSignal) {
    const readings: ScreenReading[] = [];
    for (const file of files) {
      stopIfCancelled(signal);
      readings.push(await client.read(file, signal));
      onEach?.(readings.length);
    }
    return readings;
  }
  return readerOver({ batch: 1, models: client.models, warm: client.warm, read, close: client.close });
}

export function createMacOcr(pool: HelperOcr, measurer: Pick<PpClient, 'assess' | 'close'>): TextReader {
  async function readingOf(file: string, { w, h, lines, level, error }: PlainRecord): Promise<ScreenReading> {
    const size = { w: finiteOrNull(w) ?? undefined, h: finiteOrNull(h) ?? undefined };
    if (error) return { ...failedReading(String(error)), ...size };
    return { ...(await measurer.assess(file, readLines(lines))), ...size, ...(level === 'fast' && { level }) };
  }
  async function read(files: readonly string[], onEach?: OnEach, signal?: AbortSignal) {
    const replies = await pool.read(files, onEach, signal);
    return Promise.all(replies.map((reply, at) => readingOf(files[at] ?? '', reply)));
  }
  function close(): void {
    pool.close();
    measurer.close();
  }
  return readerOver({ batch: HELPERS, models: async () => null, warm: pool.warm, read, close });
}

export interface OcrDeps extends PpClientDeps {
  platform: NodeJS.Platform;
  /** Where a Mac's reading program may lie. */
  programFolders: string[];
}

/** Nothing starts before the first `read`. */
export function createOcr(deps: OcrDeps): TextReader {
  const client = createPpClient(deps);
  const bin = (deps.platform === 'darwin' ? deps.programFolders : [])
    .map((folder) => path.join(folder, 'ostrel-ocr'))
    .find((file) => statSync(file, { throwIfNoEntry: false })?.isFile());
  return bin ? createMacOcr(createHelperOcr({ ...deps, bin }), client) : createPpReader(client);
}
