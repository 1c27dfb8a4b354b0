// A small JSON record that belongs to this computer: read once, held in memory, and written whole after each change.
// It only saves work or remembers a choice, so a file that can't be read is an empty one and a failed write is no error.

import { readFileSync } from 'node:fs';
import fs from 'node:fs/promises';
import path from 'node:path';
import { parseJson } from '../../shared/plain.ts';
import { createQueue } from '../../shared/queue.ts';
import { writeFileSafely } from './write-file.ts';

const BUSY_PATIENCE_MS = 2000;

export interface StateFile<State> {
  get(): State;
  /** Holds at once. Answers whether it reached the disk, after all changes before it. */
  set(state: State): Promise<boolean>;
  /** As `set`, for the state that a missing file stands for. */
  remove(): Promise<boolean>;
}

export interface StateFileOptions<State> {
  /** Is given what the file holds; undefined when it is missing or no JSON. */
  read(stored: unknown): State;
  /** What the file is to hold, where that is not the state itself. */
  write?(state: State): unknown;
  mode?: number;
}

/** Undefined when the file is missing or no JSON. */
export function storedIn(file: string): unknown {
  try {
    return parseJson(readFileSync(file, 'utf8'));
  } catch {
    return undefined;
  }
}

export function createStateFile<State>(file: string, options: StateFileOptions<State>): StateFile<State> {
  const { read, write = (state) => state, mode } = options;
  let held: { state: State } | null = null;
  const inTurn = createQueue();

  function change(state: State, onDisk: () => Promise<void>): Promise<boolean> {
    held = { state };
    return inTurn(onDisk).then(
      () => true,
      () => false,
    );
  }

  return {
    get() {
      held ??= { state: read(storedIn(file)) };
      return held.state;
    },
    set(state) {
      const text = JSON.stringify(write(state));
      return change(state, async () => {
        await fs.mkdir(path.dirname(file), { recursive: true });
        await writeFileSafely(file, text, { mode, totalMs: BUSY_PATIENCE_MS });
      });
    },
    remove: () => change(read(undefined), () => fs.rm(file, { force: true })),
  };
}
