// What one command of the administration is given.

import type { Database } from '../database.ts';

export const ADMIN_OPTIONS = {
  owner: { type: 'string' },
  admin: { type: 'boolean' },
  blank: { type: 'boolean' },
  locked: { type: 'boolean' },
  library: { type: 'string' },
  member: { type: 'string' },
  windows: { type: 'string' },
  macos: { type: 'string' },
} as const;

export type OptionName = keyof typeof ADMIN_OPTIONS;

export type AdminOptions = {
  [Name in OptionName]?: (typeof ADMIN_OPTIONS)[Name]['type'] extends 'string' ? string : boolean;
};

export interface Order {
  db: Database;
  dataDir: string;
  options: AdminOptions;
  /** Where relative paths start. */
  cwd: string;
  now(): number;
}

/** Answers the lines to print. What it throws has a sentence for the terminal, and undoes all that it did. */
export type Command = (order: Order, ...words: string[]) => string[];
