// The names that cloud clients give to conflicting copies of a file.

export interface ConflictName {
  base: string;
  provider: 'proton' | 'dropbox' | 'syncthing' | 'onedrive' | 'numbered';
  machine: string | null;
}

// In this order: the first that matches decides.
const PATTERNS: [ConflictName['provider'], RegExp][] = [
  ['proton', /^(?<base>.+?) \(# Name clash \d{4}-\d\d-\d\d [A-Za-z0-9]+ #\)$/],
  ['dropbox', /^(?<base>.+?) \((?:(?<machine>[^()]+?)'s )?conflicted copy(?: \d{4}-\d\d-\d\d)?(?: \(\d+\))?\)$/i],
  // The last seven letters are a device's code, which tells a person nothing.
  ['syncthing', /^(?<base>.+?)\.sync-conflict-\d{8}-\d{6}-[A-Z0-9]{7}$/],
  ['onedrive', /^(?<base>[a-z0-9_.]+)-(?<machine>[A-Za-z0-9][A-Za-z0-9-]{0,14}?)(?:-\d{1,3})?$/],
  ['numbered', /^(?<base>.*?[\p{L}\p{N}].*?) (?:\(\d{1,3}\)|\d{1,3})$/u],
];

export function parseConflictName(stem: string): ConflictName | null {
  for (const [provider, pattern] of PATTERNS) {
    const { base, machine = null } = pattern.exec(stem)?.groups ?? {};
    if (base) return { base, provider, machine };
  }
  return null;
}

export const isConflictName = (stem: string): boolean => parseConflictName(stem) !== null;

export function copyLabel(stem: string): string {
  const machine = parseConflictName(stem)?.machine;
  return machine ? `Copy from ${machine}` : 'Copy';
}
