// The engine's second opinion for the save guard and the write guard. It can only make them more careful:
// a verdict may become "unknown" and a write be refused, and no value of the engine's is ever used.

import { fieldsOf, isOneOf, isRecord, textOr } from '../../../../shared/plain.ts';
import type { SaveOpinion } from '../../../documents/saving/verdict.ts';
import type { WriteFacts, WriteOpinions } from '../../../gate/write-guard.ts';
import { consult } from '../ask.ts';
import { allOf, capsProj, guardRec, mergeProj, noSkip, prim, primFields, SIG_KEYS } from '../projections.ts';
import { SKIP } from '../row.ts';
import type { ShadowState } from '../shadow-state.ts';

/**
 * Which field of the payload after the guard is compared, by channel. A channel that is not listed
 * has no adjusted value to compare.
 */
const ADJUSTED_FIELD = new Map([
  ['arrivals-admit', 'finalize'],
  ['arrivals-process-admit', 'finalize'],
  ['document-commit-version', 'asProposal'],
  ['document-save', 'finalize'],
]);

/**
 * The two verdicts that count as agreement with each other, even where one side says "unchanged"
 * and the other "benign".
 */
const wouldSeal = (found: unknown) => isOneOf(['unchanged', 'benign'], fieldsOf(found).verdict);

export function saveOpinionOf(state: ShadowState): SaveOpinion {
  return function classified({ baseline, signature, pkgPath }, own) {
    const { verdict, reason } = own;
    const manifest = guardRec(own.manifest ?? null, ['id', 'updated_at', 'manifest_rev']);
    // A manifest that cannot be projected ends the matter before the engine is asked, and the
    // program's own verdict stands.
    if (manifest === SKIP) return own;
    // Built only when consult asks for the arguments, so a call that is not compared does not pay
    // for the projections.
    const facts = () => ({
      baseline: guardRec(baseline, [...SIG_KEYS, 'pkgPath', 'docId', 'updatedAt', 'manifestRev']),
      signature: guardRec(signature, SIG_KEYS),
      pkgPath,
      manifest,
    });
    const decision = consult(state, {
      rule: 'classifySave',
      // The engine is not told what the editor shows.
      args: () => (reason === 'editor-behind' ? SKIP : noSkip([allOf(facts())])),
      expected: () => ({ verdict, reason, ...(own.manifest && { manifest }) }),
      fields: ['verdict', 'reason'],
    });
    // Own "unchanged" against the engine's "benign" keeps own; own "unchanged" against "diverged"
    // becomes "unknown". When own is neither of the two sealing verdicts, a decision also ends in
    // "unknown", whatever it says.
    return !decision || (wouldSeal(own) && wouldSeal(decision.value))
      ? own
      : { verdict: 'unknown', reason: 'engine-disagreed' };
  };
}

/**
 * Reduces the payload to plain values. A payload that is no object still gives facts, with obj
 * false, and a missing draft is passed on as it is.
 */
function factsOf({ payload, draft }: WriteFacts) {
  const { mode, finalize } = fieldsOf(payload);
  const state = draft && textOr(draft.state, 'unknown');
  return {
    obj: isRecord(payload),
    mode: prim(mode),
    finalize: prim(finalize),
    merge: mergeProj(payload),
    draft: state,
  };
}

/**
 * Undefined both for a channel without such a field and for a write that has no payload
 * afterwards.
 */
function adjustedOf({ channel, after }: WriteFacts): unknown {
  const field = ADJUSTED_FIELD.get(channel);
  return field && after ? prim(after[field]) : undefined;
}

export function writeOpinionsOf(state: ShadowState): WriteOpinions {
  return {
    // Only whether there is a decision is returned. Its value is dropped here, so an adjusted
    // value from the engine cannot reach the write.
    verdict: (write, refused) =>
      consult(state, {
        rule: 'writeVerdict',
        args: () => noSkip([write.channel, factsOf(write), capsProj(write.caps)]),
        expected: () => ({ refused, adjusted: adjustedOf(write) }),
        fields: ['refused', 'adjusted'],
      }) !== null,

    routed(write, { policy, library: { entry, registration, userId }, lane, route }) {
      const listed = entry && { linked: entry.linked, org: primFields(entry.org, ['id']) };
      // Routing needs one fact more than the verdict does: whether the draft is held, which is
      // false when there is no draft.
      const facts = () => ({ ...factsOf(write), held: write.draft?.held === true });
      const decision = consult(state, {
        rule: 'writeRoute',
        args: () =>
          noSkip([write.channel, facts(), capsProj(write.caps), { entry: listed, registration, userId }, policy]),
        // The expected verdict has refused as null, so this fits a write that the program itself
        // has not refused.
        expected: () => ({ verdict: { refused: null, adjusted: adjustedOf(write) }, lane, route }),
        fields: ['verdict', 'lane', 'route'],
      });
      return decision !== null;
    },
  };
}
