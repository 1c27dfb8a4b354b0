// The rules for what a role may do, in the library and in Review.

import type * as capabilities from '../../../../shared/capabilities.ts';
import { integerOrNull } from '../../../../shared/plain.ts';
import type * as owner from '../../../accounts/sign-in/arrivals-owner.ts';
import type * as drafts from '../../../gate/draft-state.ts';
import type * as rights from '../../../gate/library-rights.ts';
import type * as marks from '../../../gate/write-marks.ts';
import type * as held from '../../../review/arrivals/held-sops.ts';
import type * as markers from '../../../review/arrivals/markers.ts';
import type * as scope from '../../../review/scope.ts';
import { capsProj, isPrim, noSkip, ONE_VALUE, primFields } from '../projections.ts';
import { NO_ADOPT, type Rows, SKIP } from '../row.ts';

/**
 * Taken from the opened manifest and from the tip in draftStateFrom. The staged one is cut to its
 * id and version_pending.
 */
const MANIFEST_KEYS = ['id', 'version_pending', 'pending_publish', 'parent_version_id', 'parent_content_sha256'];

/**
 * For rules whose one input is a set of capabilities; reviewScope and the refusing rules add their
 * own fields to it.
 */
const OF_CAPABILITIES = { args: ([caps]: [unknown]) => noSkip([capsProj(caps)]) };
/**
 * A refusal is compared by its code and action, so a difference in any other part of it does not
 * count.
 */
const REFUSING = { ...OF_CAPABILITIES, fields: ['code', 'action'] };

/**
 * Null and undefined both become null, so an absent library looks the same however the caller
 * expressed it. Of the organisation only the role and id are kept.
 */
const rowProj = (entry: capabilities.LibraryEntry | null | undefined) =>
  entry
    ? { linked: entry.linked, mode: entry.mode, role: entry.role, org: primFields(entry.org, ['role', 'id']) }
    : null;

export const RIGHTS = {
  'shared/capabilities.ts': {
    capabilitiesFor: {
      // The default lets a call without arguments be projected too; its library then becomes null
      // and the other facts stay undefined.
      args: ([{ library, registration, rolesKnown, rolesEverFetched } = {}]) => [
        { library: rowProj(library), registration, rolesKnown, rolesEverFetched },
      ],
      fields: ['governed', 'position', 'reason', 'can'],
    },
    libraryRoleFor: { args: ([entry]) => [rowProj(entry)] },
    libraryEntry: {
      // Only the ids are handed over, in order, so the engine can answer with a position instead
      // of an entry it has not seen in full.
      args: ([libraries, libraryId]) => [libraries.map(({ id }) => id), libraryId],
      // No entry is written as -1, the value that adopt turns back into null.
      expect: (entry, [libraries]) => (entry ? libraries.indexOf(entry) : -1),
      // With three libraries, 1 gives the second entry and -1 gives null, meaning none was found.
      // A 7, or something that is no integer, finds nothing and gives NO_ADOPT, so a malformed
      // answer is not taken for 'no such library'.
      adopt: (at, [libraries]) => (at === -1 ? null : (libraries[integerOrNull(at) ?? -1] ?? NO_ADOPT)),
    },
  } satisfies Rows<typeof capabilities>,

  'main/gate/draft-state.ts': {
    draftStateFrom: {
      args([{ opened, tip, staged, forked, proposal, held }]) {
        // A manifest may be absent here, hence the optional access. An id that is not a primitive
        // skips the call, because its projection could not stand for the value that the rule
        // compares.
        if (![opened, tip, staged].every((manifest) => isPrim(manifest?.id))) return SKIP;
        const manifests = {
          opened: primFields(opened, MANIFEST_KEYS),
          tip: primFields(tip, MANIFEST_KEYS),
          staged: primFields(staged, ['id', 'version_pending']),
        };
        // The manifests go in cut down to their listed keys, while forked, proposal and held are
        // handed over as they came.
        return [{ ...manifests, forked, proposal, held }];
      },
    },
  } satisfies Rows<typeof drafts>,

  'main/gate/library-rights.ts': {
    mayForkVisible: OF_CAPABILITIES,
    mayWriteDerivedCache: OF_CAPABILITIES,
    mayPropose: OF_CAPABILITIES,
    checkLibraryMove: REFUSING,
    checkLibraryCreateElsewhere: REFUSING,
  } satisfies Rows<typeof rights>,

  'main/gate/write-marks.ts': {
    draftBindingHolds: { args: ([binding, file]) => [primFields(binding, ['state', 'path']), file] },
  } satisfies Rows<typeof marks>,

  'main/accounts/sign-in/arrivals-owner.ts': {
    ownerKeysFor: { args: ([who]) => [primFields(who, ['userId', 'holderId', 'salt'])] },
  } satisfies Rows<typeof owner>,

  'main/review/arrivals/held-sops.ts': { copyToken: ONE_VALUE } satisfies Rows<typeof held>,

  'main/review/arrivals/markers.ts': {
    cleanName: { args: ([name]) => (isPrim(name) ? [name] : SKIP) },
  } satisfies Rows<typeof markers>,

  'main/review/scope.ts': {
    reviewScope: { ...OF_CAPABILITIES, fields: ['see', 'land', 'send', 'shared', 'managed'] },
    holdsNewSops: { args: ([given]) => [primFields(given, ['see', 'land', 'send'])] },
  } satisfies Rows<typeof scope>,
};
