// The folder of cleaned pictures. Each lies under two names, the hash of what came in and its own, and when the
// folder is full the one that was used longest ago goes.

import fs from 'node:fs/promises';
import path from 'node:path';
import { errorCode } from '../../shared/errors.ts';
import { pathExists } from '../kit/files.ts';
import { createLocks } from '../kit/locks.ts';
import { sideBySide } from '../kit/side-by-side.ts';
import { writeFileSafely } from '../kit/write-file.ts';

const REMOVED_AT_ONCE = 8;

export function createCacheFolder(dir: string, maxBytes: number) {
  const fileOf = (key: string) => path.join(dir, key);
  const turns = createLocks();
  /** Null until the first store has counted the folder. */
  let total: number | null = null;

  async function look(names: readonly string[]) {
    const looks = names.map((name) =>
      fs.lstat(fileOf(name)).then(
        (stats) => [{ name, stats }],
        () => [],
      ),
    );
    return (await Promise.all(looks)).flat();
  }

  /** Answers the bytes that stay. Names that are links to one file count once. */
  async function evict(): Promise<number> {
    const files = [...Map.groupBy(await look(await fs.readdir(dir)), ({ stats }) => stats.ino).values()]
      .map((links) => ({ links, size: links[0]?.stats.size ?? 0, usedAt: links[0]?.stats.mtimeMs ?? 0 }))
      .sort((a, b) => a.usedAt - b.usedAt);
    let bytes = files.reduce((sum, { size }) => sum + size, 0);
    for (const { links, size } of files) {
      if (bytes <= maxBytes) break;
      for (const { name } of links) await fs.rm(fileOf(name), { force: true });
      bytes -= size;
    }
    return bytes;
  }

  /** Answers the bytes that the second name takes. */
  async function addName(key: string, second: string, bytes: Uint8Array): Promise<number> {
    try {
      await fs.link(fileOf(key), fileOf(second));
      return 0;
    } catch (error) {
      if (errorCode(error) === 'EEXIST') return 0;
      await writeFileSafely(fileOf(second), bytes, { mode: 0o600 });
      return bytes.length;
    }
  }

  return {
    fileOf,
    has: (key: string) => pathExists(fileOf(key)),

    async read(key: string): Promise<Buffer | null> {
      const bytes = await fs.readFile(fileOf(key)).catch(() => null);
      if (bytes) await fs.utimes(fileOf(key), new Date(), new Date()).catch(() => {});
      return bytes;
    },

    store: (key: string, cleanKey: string, bytes: Uint8Array) =>
      turns.run(dir, async () => {
        await fs.mkdir(dir, { recursive: true, mode: 0o700 });
        total ??= await evict();
        await writeFileSafely(fileOf(key), bytes, { mode: 0o600 });
        total += bytes.length + (await addName(key, cleanKey, bytes));
        if (total > maxBytes) total = await evict();
      }),

    /** Also under the name of what came in, which nobody may know any more. */
    remove: (keys: Set<string>) =>
      turns.run(dir, async () => {
        const files = Map.groupBy(await look([...keys]), ({ stats }) => stats.ino);
        const hasOthers = files.values().some((links) => links.some(({ stats }) => stats.nlink > links.length));
        const others = hasOthers ? (await look(await fs.readdir(dir))).filter(({ stats }) => files.has(stats.ino)) : [];
        const names = [...keys, ...others.map(({ name }) => name)];
        await Promise.all(names.map((name) => fs.rm(fileOf(name), { force: true })));
      }),

    /** A few files at a time: removing thousands at once would hold up every click meanwhile. */
    clear: () =>
      turns.run(dir, async () => {
        total = null;
        const names = await fs.readdir(dir).catch(() => []);
        await sideBySide(names, REMOVED_AT_ONCE, (name) => fs.rm(fileOf(name), { force: true }));
      }),
  };
}
