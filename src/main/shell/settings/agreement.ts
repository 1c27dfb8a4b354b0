// The record that the user accepted the end-user agreement on this computer.

import { existsSync, readFileSync } from 'node:fs';
import { fieldsOf, textOr, textOrNull } from '../../../shared/plain.ts';
import { failure } from '../../../shared/reply.ts';
import type { EulaAcceptance } from '../../../shared/requests/shell.ts';
import type { GuardedHandle } from '../../gate/handle.ts';
import { writeFileSafelySync } from '../../kit/write-file.ts';
import { orFailure } from '../or-failure.ts';
import type { Run } from '../run.ts';

/**
 * Serves both a new acceptance and one read from disk, so neither source is taken to have the
 * right types.
 */
function acceptanceFrom({
  version,
  acceptedAt,
  termsVersion,
}: Partial<Record<keyof EulaAcceptance, unknown>>): EulaAcceptance {
  // Spreading null adds nothing, so a record without terms has no termsVersion key at all.
  const terms = textOrNull(termsVersion);
  return { version: textOr(version), acceptedAt: textOr(acceptedAt), ...(terms && { termsVersion: terms }) };
}

export function registerAgreementRequests(
  guardedHandle: GuardedHandle,
  file: string,
  { clock, print }: Pick<Run, 'clock' | 'print'>,
) {
  const agreed = Promise.withResolvers<void>();
  // No file means not accepted yet and gives null; a damaged one throws in JSON.parse and becomes
  // a failure reply.
  const read = () => (existsSync(file) ? acceptanceFrom(fieldsOf(JSON.parse(readFileSync(file, 'utf8')))) : null);

  guardedHandle('eula-get-acceptance', () => orFailure(() => ({ ok: true, acceptance: read() }), { acceptance: null }));

  guardedHandle('eula-accept', (_, version, termsVersion) =>
    orFailure(() => {
      if (!textOrNull(version)) return failure('No version of the agreement was named.');
      const acceptance = acceptanceFrom({ version, termsVersion, acceptedAt: new Date(clock.now()).toISOString() });
      writeFileSafelySync(file, JSON.stringify(acceptance));
      // Comes after the write: if that throws, the waiting work does not start. Resolving again on
      // a later acceptance has no effect.
      agreed.resolve();
      print(
        `[eula] accepted version=${version} terms=${acceptance.termsVersion ?? 'none'} at=${acceptance.acceptedAt}`,
      );
      return { ok: true, acceptance };
    }),
  );

  // With a record on disk the work runs at once, inside the call; otherwise it waits for the first
  // acceptance of this run.
  return { whenAgreed: (work: () => void): void => (existsSync(file) ? work() : void agreed.promise.then(work)) };
}
