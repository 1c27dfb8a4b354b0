// A second, append-only account of what has happened to the library's SOPs, kept beside the files. It decides nothing:
// an operation waits for it only briefly and never fails over it. Its code is loaded at the first event or sweep.

import type { Clock } from '../../shared/clock.ts';
import { errorMessage } from '../../shared/errors.ts';
import type { PlainRecord } from '../../shared/plain.ts';
import { createQueue } from '../../shared/queue.ts';
import { hurrySignal } from '../gate/running-writes.ts';
import { within } from '../kit/within.ts';
import type { LogEvent } from './log/events.ts';
import type { LibraryLog } from './log/library-log.ts';
import type { SweepAgain } from './reconcile-sweep.ts';
import type { LogUpkeepDeps, Upkeep } from './upkeep.ts';

export type EventLog = ReturnType<typeof createEventLog>;

export interface EventLogDeps extends LogUpkeepDeps {
  root(): string;
  clock: Pick<Clock, 'after'>;
}

/** A merge waits longest of all operations, for one mint and two appends: a second in all. */
const PATIENCE_MS = Object.freeze({ mint: 600, append: 200, ask: 1000, settle: 5000 });

export function createEventLog(deps: EventLogDeps) {
  const { clock, log } = deps;
  const underWay = new Set<Promise<unknown>>();
  const oneAtATime = createQueue();
  let open: { root: string; log: Promise<LibraryLog>; upkeep?: Promise<Upkeep> } | undefined;

  /** Whatever begins with this library ends in it, though another be opened meanwhile. */
  function ofOpenLibrary() {
    const root = deps.root();
    if (open?.root !== root) {
      open = {
        root,
        log: import('./log/library-log.ts').then((code) =>
          code.createLibraryLog({ ...deps, isShadowed: deps.compareReads !== undefined, root }),
        ),
      };
    }
    return open;
  }

  function upkeep(): Promise<Upkeep> {
    const own = ofOpenLibrary();
    own.upkeep ??= import('./upkeep.ts').then(async (code) => code.createUpkeep(deps, await own.log));
    return own.upkeep;
  }

  function aside<T>(patienceMs: number, work: (libraryLog: LibraryLog) => Promise<T>): Promise<T | null> {
    const running = ofOpenLibrary()
      .log.then(work)
      .catch((error: unknown) => {
        log(`[engine] append error: ${errorMessage(error)}`);
        return null;
      });
    underWay.add(running);
    void running.then(() => underWay.delete(running));
    return within(patienceMs, running, clock);
  }

  /** Ends when all that has been handed in is written, or the disk seems to stand still. */
  async function settled(): Promise<void> {
    const writing = Promise.allSettled([...underWay, open?.log.then(({ flush }) => flush())]);
    await within(PATIENCE_MS.settle, writing, clock);
  }

  /** Pruning would take the blobs of a package that is being stored for left-overs. */
  const inTurn = <T>(work: (own: Upkeep) => Promise<T>) => oneAtATime(async () => work(await upkeep()));

  /** Afterwards nothing is still being written there, and its store holds nothing that no package does. */
  async function leaveLibrary(how?: { isMoving: boolean }): Promise<void> {
    await Promise.all([settled(), inTurn((own) => own.prune(how))]);
  }

  return {
    /** Nothing is recorded for null. */
    record: (event: LogEvent, given: PlainRecord | Promise<PlainRecord | null>) =>
      aside<unknown>(PATIENCE_MS.append, async ({ emit, emitUnmerge }) => {
        const payload = await given;
        return payload && (event === 'lineage-unmerged' ? emitUnmerge(payload) : emit(event, payload));
      }),
    /** For a record whose hash must be known before the files are changed. It is written when `payload` is recorded. */
    mint: (event: LogEvent, payload: PlainRecord) =>
      aside(PATIENCE_MS.mint, async (own) => {
        const minted = await own.mint(event, payload);
        return minted && { hash: minted.record.hash, payload: minted.payload };
      }),
    /** False when the log cannot tell in time. */
    hasEnded: async (lineageId: string): Promise<boolean> =>
      (await aside(PATIENCE_MS.ask, (own) => own.hasEnded(lineageId))) ?? false,
    /** Null when the log cannot tell in time. */
    versionsThatLeft: () => aside(PATIENCE_MS.ask, (own) => own.versionsThatLeft()),
    records: async () => (await (await ofOpenLibrary().log).read()).records,
    leaveLibrary,

    async sweep(reason: string, again: SweepAgain): Promise<void> {
      const isWaitedFor = () => hurrySignal()?.aborted === true;
      await settled();
      await inTurn(async (own) => {
        const backfill = isWaitedFor() ? null : await own.runBackfillPass(reason);
        if (backfill?.more) again('backfill');
        await own.prune();
        if (!isWaitedFor()) await own.runDisagreementCheck(reason, backfill);
      });
    },
  };
}
