// Gives the service a proof for each of the user's libraries that has none, and shows it that a linked library's
// folder is really here.

import type { Cancel } from '../../../shared/clock.ts';
import { shortId } from '../../../shared/service-ids.ts';
import type { SetResult } from './proof-client.ts';
import { proofOf, proofsFor, type Secret } from './secrets.ts';
import {
  checkSecrets,
  learnAccepted,
  makeSecret,
  managedLibraries,
  type ProofSurroundings,
  readFolder,
  watchSignIn,
} from './surroundings.ts';

const ASK_AGAIN_MS = 7 * 24 * 3_600_000;
const PROMPT_EVERY_MS = 10_000;

export interface PromptDeps {
  /** Whether the user may be interrupted now. */
  mayPrompt(): boolean;
  promptSignIn(): void;
}

function worded({ status, match }: SetResult): string {
  // Only "already" has two meanings: the proof the service holds may match the one just sent, or
  // come from another secret.
  if (status !== 'already') return status;
  return `already (${match ? 'this folder' : 'another'})`;
}

export function createPublishing(around: ProofSurroundings, { mayPrompt, promptSignIn }: PromptDeps) {
  const { client, locations, memory, marks, log, clock } = around;
  // An id is added when its prompt is really shown, not while it waits, so a dropped prompt can
  // still be asked for later.
  const prompted = new Set<string>();
  // Keyed by session and library together, so a new session key allows another try.
  const linksTried = new Set<string>();
  let dropPrompt: Cancel = () => {};

  function promptWhenFree(ids: string[], isSameUser: () => boolean): void {
    // At most one prompt waits at a time; a newer call takes the place of the older one.
    dropPrompt();
    if (!isSameUser()) return;
    if (!mayPrompt()) {
      // Each retry goes through the whole function again, so the waiting ends by itself once the
      // user has changed.
      dropPrompt = clock.after(PROMPT_EVERY_MS, () => promptWhenFree(ids, isSameUser));
      return;
    }
    for (const id of ids) prompted.add(id);
    promptSignIn();
  }

  /** The service wants a fresh sign-in for these. Right after one, asking again would go on for ever. */
  async function askForSignIn(ids: string[], afterSignIn: boolean, isSameUser: () => boolean): Promise<void> {
    if (afterSignIn) {
      for (const id of ids) await marks.set('refused', id, clock.now());
      return;
    }
    // A library never refused counts from zero and is due at once. One refused on day 0 is held
    // back on day 6 and due again from exactly day 7.
    const due = ids.filter((id) => !prompted.has(id) && clock.now() - (marks.get('refused', id) ?? 0) >= ASK_AGAIN_MS);
    if (due.length > 0) promptWhenFree(due, isSameUser);
  }

  /** Always one that this computer made: a secret that came with the folder may be known to whoever copied it. */
  async function secretToPublish(id: string): Promise<Secret | null> {
    const claim = await locations.claim(id, around.activeRoot());
    if (claim.status === 'ask') log(`${shortId(id)}: more than one folder here claims it; none used`);
    if (claim.status !== 'one') return null;
    // Only secrets read from the folder just now are offered to `madeHere`, so what this computer
    // remembers isn't enough without the file.
    const own = memory.madeHere(id, (await readFolder(around, claim.root, id)).secrets);
    // A new secret is made only when none of its own is found. If making one isn't allowed yet,
    // null leaves the library for a later round.
    return own ?? ((await around.mayMint(claim.root)) ? makeSecret(around, claim.root, id) : null);
  }

  async function setAll(afterSignIn: boolean, isSameUser: () => boolean): Promise<void> {
    const secrets = new Map<string, Secret>();
    for (const { id, proof } of managedLibraries(around)) {
      // The cheap tests come first, so a library with a proof costs no disk work. The user is
      // checked again for each library because fetching files from the cloud can take long.
      const secret = !proof?.set && isSameUser() && (await secretToPublish(id));
      if (secret) secrets.set(id, secret);
    }
    if (secrets.size === 0) return;
    const results = await client.setProofs(
      [...secrets].map(([id, secret]) => ({ id, proof: proofOf(id, secret) })),
      isSameUser,
    );
    // The results belong to whoever was signed in when they were asked for, so after a change
    // nothing is recorded.
    if (!isSameUser()) return;
    if (afterSignIn) dropPrompt();

    const idsWith = (...statuses: string[]) =>
      [...secrets.keys()].filter((id) => statuses.includes(results.get(id)?.status ?? ''));
    for (const [id, secret] of secrets) {
      const result = results.get(id);
      if (result) log(`${shortId(id)}: ${worded(result)}`);
      // "Already" without a match means another secret is in force, so this one must not be
      // remembered as accepted.
      if (result?.status === 'set' || result?.match) await memory.noteAccepted(id, secret);
    }
    // Either way the library now has a proof, so an old refusal no longer matters.
    const settled = idsWith('set', 'already');
    for (const id of settled) await marks.clear('refused', id);
    if (settled.length > 0) await around.refreshLibraries();
    await askForSignIn(idsWith('sign_in_again'), afterSignIn, isSameUser);
  }

  /** Only the open library, and once for each sign-in. */
  async function proveLinks(): Promise<void> {
    const isSameUser = watchSignIn(around);
    const library = around.libraries().find(({ id }) => id === around.activeId());
    const attempt = `${around.sessionKey()} ${library?.id}`;
    if (!library?.linked || !library.proof?.set || library.proof.proved || linksTried.has(attempt)) return;
    const { id } = library;
    const { secrets, whole } = await readFolder(around, around.activeRoot(), id);
    // Leaving before the attempt is noted lets a later round try again once the missing files have
    // arrived.
    if (secrets.length === 0 || !whole || !isSameUser()) return;

    // Noted before the request, so any outcome uses up this session's one try, even a mismatch.
    linksTried.add(attempt);
    const checked = await checkSecrets(around, id, secrets);
    // Only the group that matched is sent on; otherwise the word from the check is just logged.
    const word = checked.word === 'match' ? await client.proveLink(id, proofsFor(id, checked.group)) : checked.word;
    log(`${shortId(id)}: link ${word}`);
    if (checked.word !== 'match' || word !== 'proved' || !isSameUser()) return;
    await learnAccepted(around, id, checked.group);
    await around.refreshLibraries();
  }

  // `dropPrompt` is reassigned with each waiting prompt, so the wrapper looks it up when called;
  // passing the variable itself would hand out the first, empty function for good.
  return { setAll, proveLinks, dropPrompt: () => dropPrompt() };
}
