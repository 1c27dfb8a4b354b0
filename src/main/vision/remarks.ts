// What somebody typed beside a screenshot goes to the model in numbered pieces. What its step does not name is put back
// there as it was typed.

import { numberPieces, piecesOf } from '../../shared/pieces.ts';
import { isWritten } from '../shell/ai/model-sop.ts';
import { leftOut } from '../shell/ai/named-pieces.ts';
import type { SubmitFrame } from './submit-frames.ts';
import type { WrittenStep } from './write-up.ts';

/** "Save it on the share, never on the desktop" holds two things, and the model may keep one of them. */
const SHORTEST_CLAUSE = 15;

export function numberRemarks<Frame extends Pick<SubmitFrame, 'annotation'>>(frames: readonly Frame[]) {
  const pieces: string[] = [];
  const frameOf: number[] = [];
  function numbered(text = '', frame: number): string {
    const own = piecesOf(text.trim(), SHORTEST_CLAUSE);
    const first = pieces.length + 1;
    pieces.push(...own);
    frameOf.push(...own.map(() => frame));
    return numberPieces(own, first);
  }
  /** As the model is told of them. */
  const told = frames.map((frame, at) => ({ ...frame, annotation: numbered(frame.annotation, at) }));

  /** A model that counts the screenshots in place of the pieces names those of others. They don't count. */
  const withOwnNumbers = (step: WrittenStep): WrittenStep => ({
    ...step,
    from: step.from.filter((piece) => step.frame === null || frameOf[piece - 1] === step.frame),
  });

  function withRemarks(steps: readonly WrittenStep[]): WrittenStep[] {
    const lost = leftOut(pieces, steps.map(withOwnNumbers));
    return steps.map((step) => {
      const own = lost.filter(({ piece }) => frameOf[piece - 1] === step.frame);
      const text = own.map(({ piece }) => pieces[piece - 1]).join('');
      // As in a build by hand.
      if (!isWritten(step)) return { ...step, instruction: text.trim() };
      return { ...step, notes: [step.notes, text.trim()].filter(Boolean).join('\n') };
    });
  }
  return { told, withRemarks };
}
