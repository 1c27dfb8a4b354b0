// The log of one library as this computer writes and reads it. It stays with the root that it was made for,
// and none of its functions fails by itself: what goes wrong is a line in the capture log.

import path from 'node:path';
import { errorMessage } from '../../../shared/errors.ts';
import { fieldsOf, listOf, type PlainRecord, textOr } from '../../../shared/plain.ts';
import { inTurns } from '../../kit/in-turns.ts';
import type { LogLine } from '../../kit/log-file.ts';
import { type DeviceClock, openDeviceClock, STATE_DIRNAME } from './device-clock.ts';
import { type LogEvent, recordForEvent } from './events.ts';
import { type FoldState, fold, foldSteps } from './fold.ts';
import { appendRecord, type LogRead, maxLcInLog, type ReadCache, readLog } from './log-store.ts';
import { standingMerges, undoneMerges } from './merges.ts';
import { type EngineRecord, makeRecord, type RecordSpec, takesEdges } from './record.ts';

export type LibraryLog = ReturnType<typeof createLibraryLog>;

/** Whose clock value a record bears. */
type Stamp = Pick<EngineRecord['body'], 'device_id' | 'lc'>;

export interface LogPlace {
  root: string;
  userDataDir: string;
  appVersion: string;
  log: LogLine;
  /** With an engine module, which must see the fold whole. */
  isShadowed?: boolean;
}

export function createLibraryLog({ root, userDataDir, appVersion, log, isShadowed }: LogPlace) {
  const cache: ReadCache = new Map();
  let folded: { of: number; state: FoldState } | null = null;
  let opening: Promise<DeviceClock | null> | null = null;
  let greeted: Promise<unknown> = Promise.resolve();

  const nextOf = (clock: DeviceClock): Stamp => ({ device_id: clock.device_id, lc: clock.next() });

  function recordOf(spec: RecordSpec, stamp: Stamp): EngineRecord | null {
    try {
      return makeRecord({ ...spec, ...stamp, at: null });
    } catch (error) {
      log(`[engine] malformed ${spec.type}: ${errorMessage(error)}`);
      return null;
    }
  }

  /** Answers whether the log holds it now. */
  async function append(record: EngineRecord | null): Promise<boolean> {
    if (!record) return false;
    try {
      const stored = await appendRecord(root, record);
      if (!stored.ok) log(`[engine] ${record.body.type} not written: ${stored.reason}`);
      return stored.ok;
    } catch (error) {
      log(`[engine] append error: ${errorMessage(error)}`);
      return false;
    }
  }

  async function open(): Promise<DeviceClock> {
    const opened = await openDeviceClock(path.join(userDataDir, STATE_DIRNAME), root, appVersion);
    opened.observe(await maxLcInLog({ root }));
    const hello = recordForEvent('device-hello', { deviceId: opened.device_id, appVersion });
    greeted = append(hello && recordOf(hello, nextOf(opened)));
    return opened;
  }

  /** Whoever asks meanwhile gets the same clock, and only once it stands above the log. A failure is tried again. */
  function clock(): Promise<DeviceClock | null> {
    opening ??= open().catch((error: unknown) => {
      log(`[engine] clock unavailable: ${errorMessage(error)}`);
      opening = null;
      return null;
    });
    return opening;
  }

  /** Told with its payload, the event becomes this very record, at whatever time. */
  async function mint(event: LogEvent, payload: PlainRecord) {
    const spec = recordForEvent(event, payload);
    const own = spec && (await clock());
    if (!spec || !own) return null;
    // Of two edges the later holds, so these must come after what a colleague has recorded since the last sweep.
    if (takesEdges(spec.type)) own.observe(await maxLcInLog({ root }));
    const stamp = nextOf(own);
    const record = recordOf(spec, stamp);
    return record && { record, payload: { ...payload, stamp } };
  }

  function mintedBefore(event: LogEvent, payload: PlainRecord): EngineRecord | null {
    const { device_id, lc } = fieldsOf<Stamp>(payload.stamp);
    const spec = recordForEvent(event, payload);
    return spec && recordOf(spec, { device_id: textOr(device_id), lc: Number(lc) });
  }

  async function emit(event: LogEvent, payload: PlainRecord): Promise<boolean> {
    return append(payload.stamp ? mintedBefore(event, payload) : ((await mint(event, payload))?.record ?? null));
  }

  /** An older merge bears no hash, and two computers may each have recorded one, or merged the two SOPs crosswise. */
  async function emitUnmerge(payload: PlainRecord): Promise<void> {
    const { records } = await read();
    const lineageIds = listOf(payload.lineageIds);
    const between = standingMerges(records).filter(({ subject }) =>
      [subject.keeper_lineage, subject.consumed_lineage].every((id) => lineageIds.includes(id)),
    );
    const named = undoneMerges(records).has(payload.mergeRecordHash) ? [] : [payload.mergeRecordHash];
    for (const mergeRecordHash of new Set([...named, ...between.map(({ hash }) => hash)]))
      await emit('lineage-unmerged', { ...payload, mergeRecordHash });
  }

  /** Opens only the files that are new since the last call. Fails only when it is called off. */
  async function read(signal?: AbortSignal): Promise<LogRead> {
    await greeted;
    const found = await readLog({ root, cache, signal });
    if (found.opened > 0 || found.records.length !== folded?.of) folded = null;
    return found;
  }

  /** Of what `read` has found. Folds only when something is new. */
  async function stateOf({ records }: LogRead): Promise<FoldState> {
    const state = folded?.state ?? (isShadowed ? fold(records) : await inTurns(foldSteps(records)));
    folded = { of: records.length, state };
    return state;
  }

  /** Whether the SOP was deleted or merged into another. */
  async function hasEnded(lineageId: string): Promise<boolean> {
    const { records } = await read();
    const isItsTombstone = ({ type, subject }: (typeof records)[number]) =>
      type === 'tombstone' && subject.target_kind === 'lineage' && subject.target_id === lineageId;
    return (
      records.some(isItsTombstone) ||
      standingMerges(records).some(({ subject }) => subject.consumed_lineage === lineageId)
    );
  }

  /** The versions that somebody deleted, or made SOPs of their own. */
  async function versionsThatLeft(): Promise<ReadonlySet<unknown>> {
    const left = new Set<unknown>();
    for (const { type, subject } of (await read()).records) {
      if (type === 'split') left.add(subject.version_id);
      else if (type === 'tombstone' && subject.target_kind === 'version') left.add(subject.target_id);
    }
    return left;
  }

  /** Ends when the greeting and the clock's state have been written. */
  async function flush(): Promise<void> {
    await (await opening)?.flush();
    await greeted;
  }

  return { root, clock, mint, emit, emitUnmerge, read, stateOf, hasEnded, versionsThatLeft, flush };
}
