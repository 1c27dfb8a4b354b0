// A sync client between two library folders that carries changes over only when told.
// When both sides changed a file, the second one's becomes "<name> (2)"; an edit beats a deletion. Like a real client it
// keeps no second copy of a file whose name already tells of a conflict.

import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import path from 'node:path';

function filesIn(root: string): Map<string, Buffer> {
  const entries = readdirSync(root, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile());
  const files = entries.map(({ parentPath, name }) => path.join(parentPath, name));
  return new Map(files.map((file) => [path.relative(root, file), readFileSync(file)]));
}

const same = (a?: Buffer, b?: Buffer) => (a && b ? a.equals(b) : a === b);

function put(root: string, name: string, bytes: Buffer | undefined): void {
  const file = path.join(root, name);
  mkdirSync(path.dirname(file), { recursive: true });
  if (bytes) writeFileSync(file, bytes);
  else rmSync(file, { force: true });
}

/** Each conflict has a time of its own, as with a real client. */
export function conflictMarks(): () => string {
  let count = 0;
  return () => `.sync-conflict-20240501-${String(++count).padStart(6, '0')}-WOEA5XC`;
}

/** The function that it answers carries every change over, or only those to the files that `goes` names. */
export function slowSync(here: string, there: string, copyMark: string | (() => string) = ' (2)') {
  const mark = typeof copyMark === 'string' ? () => copyMark : copyMark;
  const agreed = new Map<string, Buffer>();

  return function carry(goes: (name: string) => boolean = () => true): void {
    const [ours, theirs] = [filesIn(here), filesIn(there)];
    function settle(name: string, bytes: Buffer | undefined): void {
      if (!same(ours.get(name), bytes)) put(here, name, bytes);
      if (!same(theirs.get(name), bytes)) put(there, name, bytes);
      if (bytes) agreed.set(name, bytes);
      else agreed.delete(name);
    }
    for (const name of new Set([...ours.keys(), ...theirs.keys(), ...agreed.keys()])) {
      if (!goes(name)) continue;
      const [base, a, b] = [agreed.get(name), ours.get(name), theirs.get(name)];
      const changed = [a, b].filter((side) => !same(side, base));
      const [kept, other] = changed.length > 0 ? changed.filter((side) => side !== undefined) : [base];
      settle(name, kept);
      if (other && !same(kept, other) && !name.includes('.sync-conflict-'))
        settle(name.replace(/(\.\w+)?$/, `${mark()}$1`), other);
    }
  };
}
