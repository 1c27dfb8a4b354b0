// Opens everything that the service keeps, and throws away what is over.

import type { Clock } from '../shared/clock.ts';
import { errorMessage } from '../shared/errors.ts';
import type { ModelSetting } from './ai/model.ts';
import { createBoard } from './board.ts';
import type { Records } from './call.ts';
import { createCodes } from './codes.ts';
import { prepareDataFolder } from './data-folder.ts';
import { openDatabase } from './database.ts';
import { createLimits } from './limits.ts';
import { createOutbox, type Deliver } from './outbox.ts';
import { createPasswordHasher, type HashCost } from './password-hash.ts';
import { createSessions } from './sessions.ts';
import { createLibraries } from './teams/libraries.ts';
import { createOrgs } from './teams/orgs.ts';
import { createSettings } from './teams/settings.ts';
import { createUsers } from './users.ts';

const SWEEP_EVERY_MS = 60_000;

export interface RecordsOptions {
  dataDir: string;
  clock: Clock;
  /** For whoever runs the service: where a code waits, and what went wrong. */
  print(line: string): void;
  /** Takes the place of the outbox, for example a mail sender. */
  deliver?: Deliver;
  hashCost?: HashCost;
  model?: ModelSetting;
  /** Started by somebody for themselves: they would only read their own letter, so the first account needs none. */
  forOnePerson?: boolean;
}

export function openRecords(options: RecordsOptions): Records & { close(): void } {
  const { dataDir, clock, print, deliver, hashCost, model, forOnePerson = false } = options;
  const { now } = clock;
  const { databaseFile, outboxDir, codeKey } = prepareDataFolder(dataDir);
  const db = openDatabase(databaseFile);
  const outbox = createOutbox(outboxDir, print);
  const codes = createCodes({ db, now, key: codeKey, deliver: deliver ?? outbox.deliver, withdraw: outbox.withdraw });
  const sessions = createSessions(db, now);
  const users = createUsers(db, now);
  const limits = createLimits(clock.elapsed);

  let cancelSweep = () => {};
  function sweep(): void {
    cancelSweep = clock.after(SWEEP_EVERY_MS, sweep);
    try {
      for (const kept of [...Object.values(limits), codes, sessions, users]) kept.sweep();
    } catch (error) {
      print(`The service couldn’t clear out what has expired: ${errorMessage(error)}`);
    }
  }
  sweep();

  return {
    users,
    sessions,
    codes,
    orgs: createOrgs(db, now),
    libraries: createLibraries(db, now),
    settings: createSettings(db),
    board: createBoard(db),
    limits,
    model,
    forOnePerson,
    hasher: createPasswordHasher(hashCost),
    atomically: db.atomically,
    now,
    close() {
      cancelSweep();
      db.close();
    },
  };
}
