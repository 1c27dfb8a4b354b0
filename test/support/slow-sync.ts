// A sync client between two library folders that carries changes over only when told.
// When both sides changed a file, the second one's becomes "<name> (2)"; an edit beats a deletion.

import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import path from 'node:path';

function filesIn(root: string): Map<string, Buffer> {
  const entries = readdirSync(root, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile());
  const files = entries.map(({ parentPath, name }) => path.join(parentPath, name));
  return new Map(files.map((file) => [path.relative(root, file), readFileSync(file)]));
}

const same = (a?: Buffer, b?: Buffer) => (a && b ? a.equals(b) : a === b);

function bringLevel(root: string, wanted: Map<string, Buffer>): void {
  const present = filesIn(root);
  for (const name of present.keys()) if (!wanted.has(name)) rmSync(path.join(root, name));
  for (const [name, bytes] of wanted) {
    if (same(present.get(name), bytes)) continue;
    mkdirSync(path.dirname(path.join(root, name)), { recursive: true });
    writeFileSync(path.join(root, name), bytes);
  }
}

/** Each conflict has a time of its own, as with a real client. */
export function conflictMarks(): () => string {
  let count = 0;
  return () => `.sync-conflict-20240501-${String(++count).padStart(6, '0')}-WOEA5XC`;
}

export function slowSync(here: string, there: string, copyMark: string | (() => string) = ' (2)'): () => void {
  const mark = typeof copyMark === 'string' ? () => copyMark : copyMark;
  let agreed = new Map<string, Buffer>();
  return function carry() {
    const [ours, theirs] = [filesIn(here), filesIn(there)];
    const merged = new Map<string, Buffer>();
    for (const name of new Set([...ours.keys(), ...theirs.keys()])) {
      const [base, a, b] = [agreed.get(name), ours.get(name), theirs.get(name)];
      const changed = [a, b].filter((side) => !same(side, base));
      const [kept, other] = changed.length > 0 ? changed.filter((side) => side !== undefined) : [base];
      if (kept) merged.set(name, kept);
      if (other && !same(kept, other)) merged.set(name.replace(/(\.\w+)?$/, `${mark()}$1`), other);
    }
    for (const root of [here, there]) bringLevel(root, merged);
    agreed = merged;
  };
}
