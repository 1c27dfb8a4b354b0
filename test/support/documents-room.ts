// One computer's packages, library and documents on real folders, behind the real write guard and without a window.

import { mkdirSync, readdirSync, renameSync } from 'node:fs';
import path from 'node:path';
import { ownerKeysFor } from '../../src/main/accounts/sign-in/arrivals-owner.ts';
import { createDocuments } from '../../src/main/documents/documents.ts';
import type { Duplicates } from '../../src/main/duplicates/duplicates.ts';
import type { EventLog, EventLogDeps } from '../../src/main/event-log/event-log.ts';
import type { Shadow } from '../../src/main/event-log/shadow/shadow.ts';
import type { Listener } from '../../src/main/gate/ipc-guard.ts';
import { createRunningWrites } from '../../src/main/gate/running-writes.ts';
import { decide, type WriteGuardDeps, withWriteGuard } from '../../src/main/gate/write-guard.ts';
import type { WritePolicy } from '../../src/main/gate/write-route.ts';
import { createLibrary } from '../../src/main/library/library.ts';
import { createPackages } from '../../src/main/packages/packages.ts';
import type { Decode } from '../../src/main/pictures/pixels.ts';
import type { StepBlurs } from '../../src/main/privacy/step-blur.ts';
import { createProcessRequests, type ProcessRequestsRoom } from '../../src/main/process-requests/process-requests.ts';
import { createReview, type Review } from '../../src/main/review/review.ts';
import type { MessageReply, MessageRequest } from '../../src/main/shell/ai/ai-messages.ts';
import { createVersions, type Versions } from '../../src/main/versions/versions.ts';
import type { GovernedPosition } from '../../src/shared/capabilities.ts';
import { type Clock, systemClock } from '../../src/shared/clock.ts';
import type { DocumentView, EditPayload, StepEdit } from '../../src/shared/sop-view.ts';
import { capabilitiesOf } from './capabilities.ts';
import { fakeGate } from './fake-gate.ts';
import { readSop } from './sop-package.ts';
import { type FileWatcher, watchedFiles } from './watched-files.ts';

/**
 * Derived from what `startRoom` returns, so a member added there shows up here by itself.
 */
export type Room = Awaited<ReturnType<typeof startRoom>>;

/** What a test may change while the room runs. */
interface Switches {
  /**
   * Read again at each check, so a change takes effect without a restart.
   */
  role: GovernedPosition;
  policy: WritePolicy;
  /** Off, a new SOP goes straight into the library, which spares the tests of other rooms an approval. */
  holdsNew: boolean;
  decode: Decode;
  /**
   * Called for each watched file call and for `trash`. A test can reject here to make a move to
   * the bin fail.
   */
  onFileCall?: FileWatcher;
  onEvent?: (name: string) => unknown;
  /**
   * Token → path, for documents opened from outside the library. A token that is missing here
   * resolves to null.
   */
  loose: Map<string, string>;
  /**
   * Filled in after the start by the duplicates room, which itself needs the documents of this
   * one. The callbacks below look it up at each call and skip it while it is missing.
   */
  duplicates?: Pick<Duplicates, 'onMerged' | 'sopDeleted' | 'dropExplanations'>;
  model(request: MessageRequest): Promise<MessageReply>;
}

interface RoomOptions extends Partial<Switches> {
  /** Holds the library, which computers share, and each computer's own folders. */
  home: string;
  /**
   * Names the computer's own folder under `home` and serves as author, account, reviewer and
   * owner. Two rooms with one `home` and different users share the library and nothing else on
   * disk.
   */
  user?: string;
  clock?: Clock;
  /** Made before the room starts, for the start finishes what was left. */
  eventLog?(given: Omit<EventLogDeps, 'appVersion' | 'clock' | 'isShared' | 'mayWrite'>): EventLog;
  shadow?: Pick<Shadow, 'saveOpinion' | 'writeOpinions'>;
  blurs?: Pick<StepBlurs, 'unwritten'>;
}

/**
 * The defaults reject, so a test that reaches a decoder or model without setting one gets a
 * message that says so.
 */
const noDecoder = () => Promise.reject(new Error('There is no decoder here.'));
const noModel = () => Promise.reject(new Error('There is no AI service here.'));

/** Starts as the program does: wipe, index, rescue. Starting one again on the same folders is a restart. */
export async function startRoom({
  home,
  user = 'Ann',
  clock = systemClock,
  eventLog: logWith,
  shadow,
  blurs,
  ...given
}: RoomOptions) {
  // With `home` /h and the user Ann, the library is /h/library and Ann's own folder is /h/Ann,
  // with `working` and `bin` inside.
  const root = path.join(home, 'library');
  const userDataDir = path.join(home, user);
  const workingDir = path.join(userDataDir, 'working');
  const bin = path.join(userDataDir, 'bin');
  for (const folder of [root, bin]) mkdirSync(folder, { recursive: true });

  // The rooms read this object through closures at the time of use, which is why tests may assign
  // to it later. `given` comes last and wins over the defaults, even where a key is passed as
  // undefined.
  const set: Switches = {
    role: 'editor',
    policy: 'current',
    holdsNew: false,
    decode: noDecoder,
    loose: new Map(),
    model: noModel,
    ...given,
  };
  const files = watchedFiles((call) => set.onFileCall?.(call));
  const { ask, events, send: record, guardedHandle: register } = fakeGate();
  // The fake gate gets the event first, then `onEvent` hears its name. A throw in `onEvent`
  // reaches the room that sent the event.
  const send: typeof record = (name, ...payload) => {
    record(name, ...payload);
    set.onEvent?.(name);
  };
  const lines: string[] = [];
  const log = (line: string) => void lines.push(line);
  const trashed: string[] = [];
  const fingerprinted: string[] = [];

  // Stands in for the system's bin. The hook is awaited before the move, so when it rejects, the
  // file stays where it was and is not listed in `trashed`.
  async function trash(file: string): Promise<void> {
    await set.onFileCall?.({ name: 'trash', file, to: '', writes: true });
    // The number of files already in the bin goes in front, so equal names do not overwrite each
    // other: the first guide.ostrel becomes 0-guide.ostrel, the next 1-guide.ostrel.
    renameSync(file, path.join(bin, `${readdirSync(bin).length}-${path.basename(file)}`));
    trashed.push(path.relative(home, file));
  }

  const capabilities = () => capabilitiesOf(set.role);
  const guard: WriteGuardDeps = {
    getCapabilities: capabilities,
    // `documents` is declared further down. The arrow function puts off the lookup; naming it
    // directly here would throw a ReferenceError.
    draftState: (slug) => documents.draftState(slug),
    route: () => ({ policy: set.policy, library: { entry: null, registration: 'member-of-owner', userId: null } }),
    opinions: shadow?.writeOpinions,
    log,
  };
  // One record of running writes for the guard, the documents and the review, which get its
  // `asWrite`.
  const writes = createRunningWrites(log);
  // Handlers that the rooms register through this pass the write guard. The bare `register` goes
  // no further than this line.
  const guardedHandle = withWriteGuard(register as (channel: string, listener: Listener) => void, guard, writes);
  const packages = createPackages({ libraryRoot: () => root, files, clock });
  const shared = {
    guardedHandle,
    packages,
    userDataDir,
    log,
    startupLog: log,
    root: () => root,
    isDefaultRoot: () => true,
  };
  // The library comes first, yet calls back into documents, versions and review. These callbacks
  // must stay functions, and none may run before the constants below are set.
  const library = createLibrary({
    ...shared,
    waitingProposals: () => review.waitingProposals(),
    onMoved: (from, to) => void documents.followMove(from, to),
    onSopMoved: (pkg) => versions.recordMove(pkg),
    resolvePackage: (token) => documents.resolveExistingPackage(token),
    underLineageLock: (lineageId, work) => documents.lineageLocks.run(lineageId, work),
  });
  // Made after the library, which it is given, and before the documents and versions, which record
  // into it. Without a log the optional calls below come to nothing.
  const eventLog = logWith?.({ ...shared, library });
  // The type is written out because the rooms refer to each other in a circle, which TypeScript
  // cannot infer through.
  const documents: ReturnType<typeof createDocuments> = createDocuments({
    ...shared,
    send,
    library,
    workingDir,
    capabilities,
    trash,
    files,
    clock,
    // Built anew at each call, with the room's own `holdsNewSops` in place of the review's, so the
    // switch is honoured.
    review: () => ({ ...review.forDocuments, holdsNewSops }),
    frameRoots: () => [root, userDataDir],
    preferences: () => ({ default_author: user, working_language: 'de' }),
    accountName: () => user,
    looseOpenPath: (token) => set.loose.get(token) ?? null,
    decide: (channel, payload) => decide(channel, payload, guard),
    asWrite: writes.asWrite,
    onNewSop: (pkg) => versions.recordNewSop(pkg),
    finishVersionWork: (tokens) => versions.finishVersionWork(tokens),
    beforeSopGoes: (pkg) => versions.beforeSopGoes(pkg),
    // The three run side by side. A part that is absent gives undefined and counts as done, while
    // one rejection rejects the whole.
    onSopDeleted: (lineageId) =>
      Promise.all([
        eventLog?.record('doc-deleted', { lineageId }),
        versions.beforeHistoryGoes(lineageId),
        set.duplicates?.sopDeleted(lineageId),
      ]),
    unwrittenBlurs: blurs?.unwritten,
    onBlurred: async (lineageId) => lineageId && set.duplicates?.dropExplanations(lineageId),
    saveOpinion: shadow?.saveOpinion,
    // Nothing is computed here; the package is noted in `fingerprinted` for the test to look at.
    scheduleFingerprint: (pkg) => void fingerprinted.push(pkg),
    backfillHistory: (manifest, pkg) => versions.backfillHistory(manifest, pkg),
    currentVersion: (opened, siblings) => versions.currentVersion(opened, siblings),
  });
  // Looks up `set.model` per request, so a test can swap the model between two calls.
  const ai = { messages: { create: (request: MessageRequest) => set.model(request) } };
  const versions: Versions = createVersions({
    ...shared,
    onMerged: (pair) => set.duplicates?.onMerged(pair),
    send,
    library,
    documents,
    trash,
    capabilities,
    ai,
    files,
    clock,
    review: () => review.forVersions,
    record: eventLog?.record,
    versionsThatLeft: eventLog?.versionsThatLeft,
    mintMergeRecord: eventLog && ((merge) => eventLog.mint('lineage-merged', merge)),
  });
  const ownerKeys = (salt: string | null) => ownerKeysFor({ userId: user, salt });
  // `machine` is the first four bytes of the user's name in hex: "Ann" is padded to "Ann " and
  // gives 416e6e20. Users whose names start with the same four bytes get the same value, so tests
  // with several computers need names that differ early.
  const review: Review = createReview({
    ...shared,
    library,
    documents,
    versions,
    trash,
    capabilities,
    files,
    clock,
    processes: () => processes,
    hasEnded: eventLog?.hasEnded,
    owner: { keys: ownerKeys, legacyKeys: () => ownerKeys(null) },
    reviewerName: () => user,
    machine: Buffer.from(user.padEnd(4)).toString('hex').slice(0, 8),
    decode: (bytes) => set.decode(bytes),
    asWrite: writes.asWrite,
  });
  // Both must agree. With the default `holdsNew` of false the answer is false, whatever the review
  // says. It has to stand above `processes`, which takes the function itself at once, whereas the
  // documents fetch it later.
  const holdsNewSops = (): boolean => set.holdsNew && review.forDocuments.holdsNewSops();
  const processes: ProcessRequestsRoom = createProcessRequests({
    ...shared,
    library,
    documents,
    send,
    trash,
    files,
    clock,
    review: { ...review.forProcesses, holdsNewSops },
  });

  // These steps wait for each other. The index is refreshed after the left plans, so it sees what
  // they changed on disk, and kept edits are rescued with that index in place. A failure in any of
  // them rejects `startRoom`.
  await documents.wipeAtStart();
  await versions.finishLeftPlans();
  await library.index.refresh();
  await documents.rescueKeptEdits('startup');

  // Throws when the document does not open, so tests can use the view without checking the reply.
  async function open(token: string): Promise<DocumentView> {
    const view = await ask('document-load', token);
    if (!view.ok) throw new Error(`${token} does not open: ${view.error}`);
    return view;
  }

  /** Saves the view as an editor that stands on it would, with the given changes. */
  function save(
    view: DocumentView,
    change: Partial<EditPayload> = {},
    { finalize = false, slug = view.id ?? view.slug } = {},
  ) {
    // `change` replaces whole fields: new steps drop the view's steps instead of merging with
    // them. `basedOn` comes from the view, so saving an old view again sends its old time, which
    // is how a test brings about a collision. The reply is returned as it is, failed or not.
    const data: EditPayload = { title: view.title, steps: view.steps, ...change };
    return ask('document-save', { slug, data, finalize, basedOn: view.updated_at });
  }

  return {
    root,
    workingDir,
    set,
    guardedHandle,
    /** For a further room on the same folders. */
    given: { ...shared, send, trash, files, clock },
    ask,
    open,
    save,
    documents,
    versions,
    review,
    processes,
    library,
    packages,
    bin,
    events,
    lines,
    trashed,
    fingerprinted,
  };
}

/**
 * Ids count from 1: `stepsSaying('a', 'b')` gives step-1 and step-2. The same position gets the
 * same id in each call, so a second call reads as an edit of the same steps.
 */
export const stepsSaying = (...texts: string[]): StepEdit[] =>
  texts.map((instruction, index) => ({ id: `step-${index + 1}`, instruction }));

/** Every package of the library by its relative path, read by another ZIP reader than the program's. */
export async function sopsIn(root: string) {
  const names = readdirSync(root, { recursive: true, encoding: 'utf8' });
  // The names are relative paths, so the second test leaves out what lies under a top-level
  // .ostrel_library folder. Sorting makes the order independent of the file system.
  const visible = names.filter((name) => name.endsWith('.ostrel') && !name.startsWith('.ostrel_library')).sort();
  return Promise.all(visible.map(async (name) => ({ name, ...(await readSop(path.join(root, name))) })));
}

/** File name → the instructions of its steps. */
export async function textsIn(root: string): Promise<Record<string, (string | undefined)[]>> {
  // A step without an instruction stays in its list as undefined, so positions match the steps.
  const sops = await sopsIn(root);
  return Object.fromEntries(sops.map(({ name, manifest }) => [name, manifest.steps.map((step) => step.instruction)]));
}
