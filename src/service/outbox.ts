// There is no mail server: each message waits as a file until its code is used or over.
// Whoever can read the folder passes the code on, and thereby vouches for the address.

import { existsSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { OWNER_ONLY } from './data-folder.ts';

export type CodeKind = 'verify' | 'reset';

/** An account has at most one code of each kind under way. */
export interface CodeOwner {
  userId: string;
  kind: CodeKind;
}

export interface Letter extends CodeOwner {
  to: string;
  subject: string;
  text: string;
}

export type Deliver = (letter: Letter) => void;

export function createOutbox(folder: string, print: (line: string) => void) {
  const fileOf = ({ kind, userId }: CodeOwner) => path.join(folder, `${kind}-${userId}.txt`);

  return {
    deliver(letter: Letter): void {
      const file = fileOf(letter);
      writeFileSync(file, `To: ${letter.to}\nSubject: ${letter.subject}\n\n${letter.text}\n`, {
        mode: OWNER_ONLY.file,
      });
      // Terminals are watched and logged, so the code itself stays out of this line.
      print(`A code for ${letter.to.replace(/^(.)[^@]*/u, '$1…')} waits in ${file}`);
    },
    withdraw: (owner: CodeOwner) => rmSync(fileOf(owner), { force: true }),
  };
}

export function readOutbox(folder: string): string[] {
  const names = existsSync(folder) ? readdirSync(folder) : [];
  return names.filter((name) => name.endsWith('.txt')).map((name) => readFileSync(path.join(folder, name), 'utf8'));
}
