// The way from a token to the package that a version request may work on, with the refusals that all of them share.

import { isLibraryCopyToken } from '../../shared/listing.ts';
import type { StoredManifest } from '../../shared/manifest.ts';
import { textOr } from '../../shared/plain.ts';
import { type Failure, failure, type Reply } from '../../shared/reply.ts';
import type { VersionFailure } from '../../shared/requests/versions.ts';
import { isValidDocId, stemOfPackage } from '../packages/ids.ts';
import type { SeenPackage } from '../packages/package-reader.ts';
import type { PlanRunner } from './plans/plan-runner.ts';
import { CHANGED, manifestOrNull, type Refusal, refuse } from './store.ts';
import type { VersionsSurroundings } from './surroundings.ts';

export type Access = ReturnType<typeof createAccess>;

const COPY_NO_VERSION =
  'This is a copy of another SOP, so its versions can’t be changed here. Use the main SOP, or delete this copy.';
export const HELD_REFUSAL =
  'This SOP is waiting in Review. Drafts there can only be edited and previewed. Approve it first.';
export const NO_STABLE_ID = 'This SOP has no stable id yet — open and save it once first.';
export const NOT_VERSIONED = 'This SOP is open in view-only mode and can’t be versioned.';

export function withoutIds({ id, lineage_id }: StoredManifest): Refusal | null {
  if (!isValidDocId(id)) return refuse('no-id', NO_STABLE_ID);
  return isValidDocId(lineage_id)
    ? null
    : refuse('no-lineage', 'This SOP has no lineage yet — open and save it once first.');
}

/** The index may still lead an id to a file that a colleague has since made another version of. */
const answersTo = (token: string, file: string, { id }: StoredManifest) =>
  token === id || token === stemOfPackage(file) || isLibraryCopyToken(token);

export function createAccess({ documents, library, packages, store, review }: VersionsSurroundings, plans: PlanRunner) {
  async function isListedCopy(token: string): Promise<boolean> {
    const pkg = await documents.resolveExistingPackage(token);
    const manifest = pkg === null ? null : await manifestOrNull(store(), pkg);
    return pkg !== null && manifest !== null && isValidDocId(manifest.id) && documents.isListedCopy(pkg, manifest);
  }

  /** Null when the versions of these SOPs may be changed. Ask before any lock is taken: what was left half done is finished first. */
  async function admit(tokens: string[], viewOnlySentence: string): Promise<VersionFailure | null> {
    if (tokens.some(documents.isLooseOpen)) return failure(viewOnlySentence);
    for (const token of tokens) if (await review().isHeld(token)) return { ...failure(HELD_REFUSAL), held: true };
    const unfinished = await plans.finishFor(tokens);
    if (unfinished) return unfinished;
    for (const token of tokens) if (await isListedCopy(token)) return { ...failure(COPY_NO_VERSION), copy: true };
    return null;
  }

  /** Brings a placeholder down without telling the page. */
  async function download(file: string): Promise<Reply<{ hydrated: boolean }>> {
    const reply = await documents.hydratePathIfPlaceholder(file);
    return reply.ok || !reply.cancelled ? reply : failure('The download was cancelled.');
  }

  /** The token's package, with its bytes on this disk. */
  async function downloaded(token: string): Promise<Reply<{ pkg: string }>> {
    const pkg = await documents.resolveExistingPackage(token, { hydrate: true });
    if (pkg === null) return documents.missingDocumentReply(token);
    const reply = await download(pkg);
    return reply.ok ? { ok: true, pkg } : reply;
  }

  /** The very package that the token names. The caller holds its lineage's lock. */
  async function see(token: string): Promise<Reply<{ tip: SeenPackage }>> {
    const found = await downloaded(token);
    if (!found.ok) return found;
    const tip = await packages.seePackage(found.pkg);
    return answersTo(token, tip.file, tip.manifest) ? { ok: true, tip } : CHANGED;
  }

  /** Runs under the lineage's lock, on the package that the token names. */
  function onOpened<Result>(token: string, work: (tip: SeenPackage) => Promise<Result>): Promise<Result | Failure> {
    return documents.stampMetadata({ tokens: [token] }, async () => {
      const found = await see(token);
      return found.ok ? work(found.tip) : found;
    });
  }

  /** The same on the lineage's current version, which another visible file may hold. */
  function onCurrent<Result>(
    token: string,
    tag: string,
    work: (tip: SeenPackage) => Promise<Result>,
  ): Promise<Result | Failure> {
    return onOpened(token, async (opened) => {
      const found = await documents.resolveActionTargetFor(token, { tag });
      if (!found.ok) return found;
      return work(found.target.redirected ? await packages.seePackage(found.target.tipPath) : opened);
    });
  }

  /** The working copies under these names stand on a version that is no longer in their package. */
  async function release(...tokens: string[]): Promise<void> {
    for (const token of new Set(tokens)) await documents.releaseWorkingCopy(token);
  }

  const siblingsOf = (manifest: StoredManifest) => library.index.siblingsOf(textOr(manifest.lineage_id));

  return { admit, download, downloaded, see, onOpened, onCurrent, release, siblingsOf };
}
