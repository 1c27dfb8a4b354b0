// Opens a process for its page: the record, and each step as it stands against the library.

import { errorMessage } from '../../shared/errors.ts';
import type { ListingRow } from '../../shared/listing.ts';
import { fieldsOf, listOf, type PlainRecord, textOr, type Untested } from '../../shared/plain.ts';
import type { Process } from '../../shared/process.ts';
import { failure } from '../../shared/reply.ts';
import type { ProcessOpenReply, ProcessPlace, ProcessStepView } from '../../shared/requests/processes.ts';
import { HYDRATE_TIMEOUT_MS } from '../documents/loading/downloads.ts';
import { isSafeFileStem } from '../kit/safe-names.ts';
import { sideBySide } from '../kit/side-by-side.ts';
import { FILES_AT_ONCE } from '../library/listing/library-walk.ts';
import { isValidDocId } from '../packages/ids.ts';
import { detectProcessFileState, readProcessFile } from '../processes/process-file.ts';
import { type ResolvedStep, resolveProcessSteps } from '../processes/resolve-steps.ts';
import { hydrateProcessFile } from '../storage/cloud/hydrate.ts';
import { shouldProbeWindowsRecall, windowsRecallStateAsync } from '../storage/cloud/windows-recall.ts';
import { type Finder, SAYS } from './finding.ts';
import { cascadeHydrateMembers, type MemberOpenOptions, packageOfRow } from './member-downloads.ts';
import type { ProcessSurroundings } from './surroundings.ts';

/**
 * The refusing half of the open reply. `download` returns it as a finished answer, so `openUnder`
 * can hand it to the page unchanged.
 */
type OpenFailure = Extract<ProcessOpenReply, { ok: false }>;

/**
 * Counted after the entries of other versions and the blank ones are dropped, so those use up none
 * of the three lines.
 */
const MAX_CHANGE_LINES = 3;
const NOT_FROM_HERE = 'This process can’t be opened from its current location.';
const NOT_DOWNLOADED =
  'Couldn’t finish downloading this process from your cloud storage. Check your connection and try again.';

/**
 * A file stem counts as well as an id, because `open` falls back to the slug when the place has no
 * valid id. The cancel request checks with this same guard, so whatever `open` took as a token can
 * also be cancelled.
 */
export const isOpenToken = (value: unknown): value is string => isValidDocId(value) || isSafeFileStem(value);

export function createProcessOpener(around: ProcessSurroundings, finder: Finder) {
  const { library, packages, root, isDefaultRoot, send, log, files, clock, platform } = around;
  // A set of runs and not a map by token: the same process may be opened twice at once, and each
  // opening then keeps its own controller.
  const running = new Set<{ token: string; stop: AbortController }>();

  async function isPlaceholder(file: string): Promise<boolean> {
    const asksWindows = shouldProbeWindowsRecall({ platform, isDefaultRoot: isDefaultRoot() });
    // Only the answer 'cloud' settles it here. Any other answer still goes through the general
    // check below, which also serves the systems that are not probed.
    if (asksWindows && (await windowsRecallStateAsync(file)) === 'cloud') return true;
    const note = (line: string) => log(`[process-open] ${line}`);
    return !(await detectProcessFileState(file, { platform, files, clock, log: note })).materialized;
  }

  /** Null when the file is here. */
  async function download(file: string, token: string, signal: AbortSignal): Promise<OpenFailure | null> {
    // Returning before the event means that the page hears of a download only when one really
    // starts.
    if (!(await isPlaceholder(file))) return null;
    send('process-hydrating', { token });
    const limits = { root: root(), timeoutMs: HYDRATE_TIMEOUT_MS, signal, clock, open: files.open };
    const { reason } = await hydrateProcessFile(file, { ...limits, log: (line) => log(`[process-hydrate] ${line}`) });
    // The order sorts the outcomes: a cancelled run carries no error text, a file in the wrong
    // place gets its own sentence, and whatever else is not 'ready' is marked `hydrateFailed`.
    // After a failure no 'process-hydrated' follows, so the page learns of it from the reply.
    if (reason === 'cancelled') return { ok: false, cancelled: true };
    if (reason === 'symlink' || reason === 'confinement') return failure(NOT_FROM_HERE);
    if (reason !== 'ready') return { ...failure(NOT_DOWNLOADED), hydrateFailed: true };
    send('process-hydrated', { token });
    return null;
  }

  /** What the SOP's change log says of its listed version. */
  async function memberChangelogFor(row: ListingRow): Promise<string[]> {
    // A manifest that can’t be read becomes null instead of a rejection, so one bad package
    // doesn’t spoil the views of the other steps.
    const manifest = await packages.readManifest(packageOfRow(root(), row)).catch((error: unknown) => {
      log(`[process-open] no change log for ${row.id}: ${errorMessage(error)}`);
      return null;
    });
    // The row may show another number than the one that is stored.
    const stored = textOr(manifest?.version) || row.version;
    // An entry with a `version_id` is judged by that alone. With a manifest of id b and version
    // 1.2, an entry { version_id: a, version: 1.2 } is left out, while { version: 1.2 } without an
    // id is kept.
    const isOfThis = ({ version, version_id }: PlainRecord) =>
      version_id ? version_id === manifest?.id : String(version) === stored;
    // A foreign or blank entry ends as false or an empty string, which `|| []` turns into nothing.
    // Matching changes '', 'A', ' B ', 'C', 'D' give A, B and C.
    return listOf(manifest?.changelog)
      .map((entry) => fieldsOf(entry))
      .flatMap((entry) => (isOfThis(entry) && textOr(entry.change).trim()) || [])
      .slice(0, MAX_CHANGE_LINES);
  }

  async function viewsOf(steps: ResolvedStep[]): Promise<ProcessStepView[]> {
    // Holds the row objects themselves, so steps that share a row cost one manifest read. The
    // lookup further down relies on the same identity.
    const drifted = new Set(steps.flatMap((step) => ('doc' in step && step.drift ? [step.doc] : [])));
    const withLines = async (row: ListingRow) => [row, await memberChangelogFor(row)] as const;
    const changelogs = new Map(await sideBySide([...drifted], FILES_AT_ONCE, withLines));
    return steps.map((step) => {
      if (!('doc' in step) || step.state !== 'ok') return step;
      // The page gets these five fields and not the whole row. A row without a version is shown as
      // 1.0.
      const { id, title, version, folder, lineage_id } = step.doc;
      const drift = step.drift && { ...step.drift, changelog: changelogs.get(step.doc) ?? [] };
      return { ...step, drift, doc: { id, title, version: version ?? '1.0', folder, lineage_id } };
    });
  }

  /** Downloads the members first, so that they are found. A member that fails never fails this. */
  async function processStepsView(process: Process, options: MemberOpenOptions = {}) {
    let { tree } = await library.getLibrary();
    const cascade = await cascadeHydrateMembers(around, process, tree, options);
    // The tree read above is older than the downloads, so it must be read again after the refresh,
    // or the steps would be resolved against the old listing. With nothing downloaded it still
    // holds.
    if (cascade.hydrated > 0) {
      await library.index.refresh();
      ({ tree } = await library.getLibrary());
    }
    return { steps: await viewsOf(resolveProcessSteps(process, tree)), cascade };
  }

  // Each stage needs the one before: the place is resolved, the file is brought here, and only
  // then is it read. The first refusal becomes the reply.
  async function openUnder(
    place: Untested<ProcessPlace>,
    token: string,
    signal: AbortSignal,
  ): Promise<ProcessOpenReply> {
    const location = await finder.locate(place);
    if (!location.ok) return location;
    const refusal = await download(location.abs, token, signal);
    if (refusal) return refusal;
    const read = await readProcessFile(location.abs);
    if (!read.ok) return failure(SAYS.unreadable);
    // Another process may have taken the name of one that was moved.
    const isAnother = isValidDocId(place.id) && place.id !== read.process.id;
    const found = isAnother ? await finder.find(place) : { ...location, process: read.process };
    if (!found.ok) return found;
    const view = await processStepsView(found.process, { token, signal });
    return { ok: true, process: found.process, slug: found.slug, folder: found.folderRel, ...view };
  }

  /** A file that was opened from the system is named by its place alone. */
  async function open(place: Untested<ProcessPlace>): Promise<ProcessOpenReply> {
    const token = isValidDocId(place.id) ? place.id : place.slug;
    if (!isOpenToken(token)) return failure('Invalid process id.');
    const run = { token, stop: new AbortController() };
    running.add(run);
    try {
      // The `await` matters: without it `finally` would run at once, and the run would have left
      // the set before a cancel could reach it.
      return await openUnder(place, token, run.stop.signal);
    } finally {
      running.delete(run);
    }
  }

  function cancel(token: string): void {
    // Stops every opening under this token; a token that isn’t running is simply ignored. The
    // stopped `open` still gives its own reply.
    for (const run of running) if (run.token === token) run.stop.abort();
  }

  return { open, cancel, processStepsView };
}
