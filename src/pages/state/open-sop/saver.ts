// Writes the open SOP to the library: a moment after each edit, again after a failure, and before anything leaves it.
// One save is on its way at a time. Calls during it join its chain and get the result of the chain's last save.

import type { Cancel, Clock } from '../../../shared/clock.ts';
import { hasUnsavedChanges, saveRetryDelay, settleSaves } from '../../rules/save.ts';
import { NOTICE_MS, type RoundDeps, type SaveMemory, saveMemoryFor, saveRound } from './save-round.ts';
import type { EditorDoc } from './steps.ts';

const WAIT_MS = Object.freeze({
  afterLastEdit: 600,
  /** Who types without a pause is saved too. */
  afterFirstEdit: 10_000,
  forEditBegin: 5000,
  /** A photo from a drive that hangs must not hold the user for ever; they are asked instead. */
  forArrivingWork: 30_000,
  beforeSayingSo: 1000,
});

export interface BlursWritten {
  /** Why it was not done. */
  refusal: string | null;
  /** It was not done because the user would rather go on editing. */
  isCalledOff?: boolean;
  /** Where the words still stand; empty when nowhere. */
  notice: string;
  /** To be called once they are in the file. */
  onSaved?(): Promise<unknown>;
}

export interface SaverDeps extends Omit<RoundDeps, 'tell'> {
  clock: Clock;
  scheduleLibraryRefresh(): void;
  /** Puts the blurs that are shown into the record. */
  writeBlurs(): Promise<BlursWritten>;
}

export interface SaveOptions {
  refreshLib?: boolean;
  finalize?: boolean;
}

export interface SettleOptions {
  finalize?: boolean;
  /** The caller closes the record when all is written. */
  closes?: boolean;
}

/** The saving of one opened record. */
interface Saving {
  memory: SaveMemory;
  begun: Promise<unknown> | undefined;
  chain: Promise<boolean> | null;
  /** What calls during the running save asked for. */
  again: Required<SaveOptions> | null;
  retries: number;
  firstEditAt: number | null;
}

export type Saver = ReturnType<typeof createSaver>;

export function createSaver(deps: SaverDeps) {
  const { openSop, clock } = deps;
  let saving: Saving | null = null;
  /** The record or the retry that the timer was last set for. */
  let timedFor: unknown = null;
  let cancelTimer: Cancel | undefined;
  let blurs: BlursWritten = { refusal: null, notice: '' };
  let leavesBlurs = false;
  /** Also of records that are closed by now. */
  let told: { notice: string; at: number }[] = [];

  const isUnsaved = () => hasUnsavedChanges(openSop.get());

  openSop.subscribe(() => {
    const { openNo, activeDoc, marker } = openSop.get();
    if (saving?.memory.openNo !== openNo) {
      const memory = activeDoc && saveMemoryFor(openNo, activeDoc);
      saving = memory && { memory, begun: marker?.begun, chain: null, again: null, retries: 0, firstEditAt: null };
    }
    setTimer();
  });

  /** What should be waiting for the timer now: the edited record, the number of the next retry, or nothing. */
  function awaited(own: Saving): EditorDoc | number | null {
    const { docStatus, activeDoc, settling } = openSop.get();
    if (settling > 0 || !isUnsaved()) return null;
    if (docStatus === 'edited') return activeDoc;
    return own.chain ? null : own.retries;
  }

  function setTimer() {
    const due = saving && awaited(saving);
    if (due === timedFor) return;
    timedFor = due;
    cancelTimer?.();
    if (saving && due !== null) cancelTimer = typeof due === 'number' ? timeRetry(saving) : timeAutosave(saving);
  }

  function timeAutosave(own: Saving): Cancel {
    own.firstEditAt ??= clock.elapsed();
    const atTheLatest = own.firstEditAt + WAIT_MS.afterFirstEdit - clock.elapsed();
    return clock.after(Math.max(0, Math.min(WAIT_MS.afterLastEdit, atTheLatest)), () => {
      own.firstEditAt = null;
      void autosave();
    });
  }

  function timeRetry(own: Saving): Cancel | undefined {
    const delay = saveRetryDelay(own.retries);
    if (delay === null) return undefined;
    return clock.after(delay, () => {
      own.retries++;
      void autosave();
    });
  }

  const stillShown = () => told.filter(({ at }) => clock.elapsed() - at < NOTICE_MS);

  function tell(notices: string[]) {
    told = [...stillShown(), ...notices.map((notice) => ({ notice, at: clock.elapsed() }))];
    deps.toast(notices.join(' '), NOTICE_MS);
  }

  async function autosave() {
    if (await save({ refreshLib: false })) deps.scheduleLibraryRefresh();
  }

  /** True when the chain that this call starts or joins ends with a written file. */
  function save({ refreshLib = true, finalize = false }: SaveOptions = {}): Promise<boolean> {
    const own = saving;
    if (!own) return Promise.resolve(false);
    if (openSop.get().isViewOnly) {
      deps.toast('This SOP is open in view-only mode and can’t be saved.');
      return Promise.resolve(false);
    }
    own.again = { refreshLib: refreshLib || !!own.again?.refreshLib, finalize: finalize || !!own.again?.finalize };
    own.chain ??= Promise.resolve().then(() => runChain(own));
    openSop.setSaving(true);
    return own.chain;
  }

  async function runChain(own: Saving): Promise<boolean> {
    let written = false;
    let refreshLib = false;
    try {
      while (own.again && own === saving) {
        openSop.flushEditors(false);
        await waitUntilSendable(own);
        const asked = own.again;
        if (!asked || own !== saving) break;
        own.again = null;
        own.firstEditAt = null;
        // This save takes the newest record along, so its timer has nothing left to do.
        cancelTimer?.();
        written = await saveRound({ ...deps, tell }, own.memory, asked.finalize);
        if (written) own.retries = 0;
        refreshLib ||= asked.refreshLib || wantsRefresh(own);
        if (!isUnsaved()) break;
      }
    } finally {
      own.again = null;
      own.chain = null;
      timedFor = undefined;
      openSop.setSaving(Boolean(saving?.chain));
      setTimer();
    }
    if (written && refreshLib) deps.refreshLibrary();
    return written;
  }

  const wantsRefresh = (own: Saving) => own.again?.refreshLib === true;

  /** Cancel can only put back a file that was kept before the first write. */
  async function waitUntilSendable(own: Saving) {
    if (own.begun) await within(WAIT_MS.forEditBegin, [own.begun]);
    own.begun = undefined;
  }

  /** False when the time ran out first. */
  function within(ms: number, works: Promise<unknown>[]): Promise<boolean> {
    if (works.length === 0) return Promise.resolve(true);
    return new Promise((resolve) => {
      const cancel = clock.after(ms, () => resolve(false));
      void Promise.allSettled(works).then(() => {
        cancel();
        resolve(true);
      });
    });
  }

  async function sayingSoWhenSlow<T>(work: Promise<T>): Promise<T> {
    const cancel = clock.after(WAIT_MS.beforeSayingSo, () => openSop.setSlow(true));
    try {
      return await work;
    } finally {
      cancel();
      openSop.setSlow(false);
    }
  }

  async function settle({ finalize = false, closes = false }: SettleOptions): Promise<boolean> {
    openSop.setClosing(closes);
    openSop.flushEditors(true);
    const arriving = openSop.expected();
    const allArrived = await within(WAIT_MS.forArrivingWork, arriving);
    // Some of it arrives in an editor: the turn of a picture.
    if (arriving.length > 0) openSop.flushEditors(true);
    // Only now: a turn that was just handed over would otherwise replace the covered picture with a clear one.
    blurs = await deps.writeBlurs();
    const { refusal, notice, onSaved } = blurs;
    if (saving && notice) saving.memory.toTell.push(notice);
    const saved = await settleSaves({
      isDirty: isUnsaved,
      inFlight: () => saving?.chain ?? null,
      save: () => save({ finalize }),
    });
    if (saved) await onSaved?.();
    const isWhole = saved && allArrived && refusal === null;
    leavesBlurs = !isWhole && openSop.get().unwrittenBlurs;
    if (closes && !isWhole) stayOpen();
    return isWhole;
  }

  function stayOpen(): void {
    openSop.setClosing(false);
    // What the last save made of the record is learned from the next.
    const { activeDoc, docStatus } = openSop.get();
    if (activeDoc && docStatus === 'saved') openSop.markDocEdited({ ...activeDoc });
  }

  return {
    save,
    /** Saves at once what would otherwise wait for a timer. */
    saveIfDue() {
      if (isUnsaved() && openSop.get().settling === 0) void autosave();
    },
    /** True when everything the user gave is in the file. The caller keeps the SOP `settling` meanwhile. */
    settle: (how: SettleOptions = {}) => sayingSoWhenSlow(settle(how)),
    /** Lets the save that is on its way end, and starts no other. */
    async drain() {
      if (!saving?.chain) return;
      saving.again = null;
      await sayingSoWhenSlow(saving.chain);
    },
    resetRetries() {
      if (saving) saving.retries = 0;
    },
    lastError: () => blurs.refusal ?? saving?.memory.lastError,
    /** What the user may not have read yet: a window that closes takes its toasts along. */
    told: () => stillShown().map(({ notice }) => notice),
    markRead() {
      told = [];
    },
    /** Whether the last settling left blurs unwritten. */
    leavesBlurs: () => leavesBlurs,
    /** Whether the user has called the last settling off, and is in the editor again. */
    isCalledOff: () => blurs.isCalledOff === true,
    /** Whether a save of the open record has finalised its version. */
    hasFinalized: () => saving?.memory.finalized ?? false,
  };
}
