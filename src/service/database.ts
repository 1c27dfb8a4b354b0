// The one SQLite file. What the service has answered "done" to is on the disk, also after a power cut.

import { DatabaseSync, type SQLInputValue, type StatementSync } from 'node:sqlite';
import { codedError } from '../shared/errors.ts';
import { MIGRATIONS } from './schema.ts';

const BUSY_TIMEOUT_MS = 5000;

export interface Database {
  /** The tables are strict, so a row has the type that its query's author states. */
  all<Row>(sql: string, ...values: SQLInputValue[]): Row[];
  one<Row>(sql: string, ...values: SQLInputValue[]): Row | null;
  /** Answers how many rows changed. */
  run(sql: string, ...values: SQLInputValue[]): number;
  /** All of the work or none of it. The work must not wait for anything. */
  atomically<T>(work: () => T): T;
  close(): void;
}

export function openDatabase(file: string): Database {
  const sqlite = new DatabaseSync(file, { timeout: BUSY_TIMEOUT_MS });
  const statements = new Map<string, StatementSync>();

  function prepared(sql: string): StatementSync {
    const statement = statements.get(sql) ?? sqlite.prepare(sql);
    statements.set(sql, statement);
    return statement;
  }

  function atomically<T>(work: () => T): T {
    if (sqlite.isTransaction) return work();
    sqlite.exec('BEGIN IMMEDIATE');
    try {
      const result = work();
      sqlite.exec('COMMIT');
      return result;
    } finally {
      if (sqlite.isTransaction) sqlite.exec('ROLLBACK');
    }
  }

  try {
    sqlite.exec('PRAGMA journal_mode = WAL; PRAGMA synchronous = FULL; PRAGMA foreign_keys = ON');
    atomically(() => migrate(sqlite));
  } catch (error) {
    sqlite.close();
    throw error;
  }

  return {
    all: <Row>(sql: string, ...values: SQLInputValue[]) => prepared(sql).all(...values) as Row[],
    one: <Row>(sql: string, ...values: SQLInputValue[]) => (prepared(sql).get(...values) ?? null) as Row | null,
    run: (sql, ...values) => Number(prepared(sql).run(...values).changes),
    atomically,
    close: () => sqlite.close(),
  };
}

function migrate(sqlite: DatabaseSync): void {
  const version = Number(sqlite.prepare('PRAGMA user_version').get()?.user_version);
  if (version > MIGRATIONS.length) {
    throw codedError('ENEWER', 'The service’s data was written by a newer Ostrel. Update this one.');
  }
  for (const migration of MIGRATIONS.slice(version)) sqlite.exec(migration);
  sqlite.exec(`PRAGMA user_version = ${MIGRATIONS.length}`);
}
