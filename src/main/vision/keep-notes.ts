// What the user typed beside a screenshot stays at its step, whatever the model made of it.

import { sentencesOf } from '../../shared/source-lines.ts';
import type { ModelStep } from '../shell/ai/model-sop.ts';
import { createScale, placesOf, wordsOf } from '../shell/ai/said-words.ts';
import type { SubmitFrame } from './submit-frames.ts';

/** `warnings` are the document's own: a caution that stands there is not lost. */
export function createNoteKeeper(frames: readonly SubmitFrame[], warnings: readonly string[]) {
  const scale = createScale(frames.flatMap(({ annotation = '' }) => sentencesOf(annotation)));
  const cautions = warnings.map(wordsOf);

  /** A step without words takes the note, as in a build by hand. Any other gets the sentences that it doesn't say. */
  return (step: ModelStep, note = ''): ModelStep => {
    if (step.instruction.trim() === '') return { ...step, instruction: note };
    const places = placesOf([wordsOf(`${step.instruction} ${step.notes}`), ...cautions]);
    const lost = sentencesOf(note).filter((sentence) => !scale.isSaid(sentence, places));
    return { ...step, notes: [step.notes, lost.join('').trim()].filter(Boolean).join('\n') };
  };
}
