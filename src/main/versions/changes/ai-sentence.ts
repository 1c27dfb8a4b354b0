// The change sentence that the AI model writes. It only decorates a version: without it there is the plain one.

import { hasBlurredText, splitBlurredText } from '../../../shared/blurred-runs.ts';
import { textOr } from '../../../shared/plain.ts';
import { hurrySignal } from '../../gate/running-writes.ts';
import { CHANGELOG_MODEL } from '../../shell/ai/ai-messages.ts';
import { type Asker, askForText } from '../../shell/ai/ask-model.ts';
import { describeStructuralChange, type Headings, renderChangeAnchorText } from './change-text.ts';
import { buildChangeSet, diffSteps, hasDivergedFromParent, type StepDiff } from './step-diff.ts';

interface Revision {
  client: Asker;
  oldSteps: unknown;
  newSteps: unknown;
  title?: unknown;
}

/**
 * The title is cut by characters before it enters the prompt, while the token limit caps the
 * reply.
 */
const LIMITS = Object.freeze({ tokens: 150, title: 300 });

const INSTRUCTIONS = [
  'This document is an IT standard operating procedure that has just been revised.',
  'The list below holds every step that changed, and only those; unchanged steps are left out.',
  'Write one short change-log sentence, in plain past tense, that covers these changes and nothing else.',
  'A step listed with an OLD and a NEW text (REPLACED or EDITED) was updated or replaced; it is not one removal and one addition.',
  'State facts only, be specific, and invent nothing.',
  'Use no markdown and no introduction.',
].join('\n');

/**
 * Stands in for the list when the rendering comes out empty, so the prompt does not end in a bare
 * CHANGES heading.
 */
const NO_STEP_CHANGES = 'Only details other than the steps changed; no step text was added, removed or edited.';

const blurredRuns = (text: unknown) => splitBlurredText(textOr(text)).flatMap((run) => (run.blurred ? run.text : []));

/**
 * True when the new text has blurred runs and they differ from those of the old. "███,hunter2" to
 * "███,███" gives unlike runs and counts; "███,old" to "███,new" gives like ones and does not.
 * Taking a blur away altogether does not count, hence the second test.
 */
const hidesMore = (old: unknown, now: unknown) =>
  blurredRuns(now).join() !== blurredRuns(old).join() && hasBlurredText(textOr(now));

/** The old text then holds what was just hidden, and a sentence about the change could quote it. */
function hidesSomething({ added, pairs }: StepDiff): boolean {
  // An added step has no old counterpart to compare with, so one blurred run is enough: a:hunter2
  // turned into x:[redacted] leaves the secret in the old steps.
  return (
    added.some(({ text }) => hasBlurredText(text)) || pairs.some((pair) => hidesMore(pair.old.text, pair.new.text))
  );
}

/** Fails when the model does, or says nothing. */
export async function summarizeReplacement(revision: Revision & { suppressAuthEvents?: boolean }): Promise<string> {
  const { client, oldSteps, newSteps, suppressAuthEvents } = revision;
  const diff = diffSteps(oldSteps, newSteps);
  // Has to come before the list is rendered, because that list carries the OLD texts into the
  // prompt.
  if (hidesSomething(diff)) return describeStructuralChange(diff);

  const changes = renderChangeAnchorText(buildChangeSet(diff), oldSteps, newSteps) || NO_STEP_CHANGES;
  const title = textOr(revision.title).slice(0, LIMITS.title);
  const content = `${INSTRUCTIONS}\n\n${title && `DOCUMENT: ${title}\n\n`}CHANGES:\n${changes}`;
  return askForText(client, {
    model: CHANGELOG_MODEL,
    maxTokens: LIMITS.tokens,
    content,
    suppressAuthEvents,
    signal: hurrySignal(),
    sentences: { EAIREPLY: 'Empty changelog summary from model' },
  });
}

/** Null when the steps are still the parent's: the version then keeps the text it has. Never fails. */
export async function finalizationChangeText(
  revision: Revision & Omit<Headings, 'newTitle'> & { aiChangelog: boolean },
) {
  const { oldSteps, newSteps, title, oldTitle, oldOverview, newOverview } = revision;
  // Only the steps are compared, so a new title or overview alone gives null as well.
  if (!hasDivergedFromParent(oldSteps, newSteps)) return null;
  const diff = diffSteps(oldSteps, newSteps);
  // Worked out before the model is asked, so that it is at hand when the model is switched off,
  // ruled out or fails.
  const plain = describeStructuralChange(diff, { oldTitle, newTitle: title, oldOverview, newOverview });
  // The diff knows nothing of the title and the overview, so each is compared here by itself.
  const hides = hidesSomething(diff) || hidesMore(oldTitle, title) || hidesMore(oldOverview, newOverview);
  // The catch turns a rejected request or an empty reply into the plain sentence; without it the
  // failure would reach the caller.
  return revision.aiChangelog && !hides
    ? summarizeReplacement({ ...revision, suppressAuthEvents: true }).catch(() => plain)
    : plain;
}
