// What a model was given stands in numbered pieces, and each of its steps names those that it was written from. So the
// program knows what the model left out, and where that belongs, whatever the words and the language.

import { type ModelSop, type ModelStep, type ReadStep, readModelSop } from './model-sop.ts';

/** For the schema of a step, and of the document around it. */
export const PIECES_SCHEMA = Object.freeze({
  from: {
    type: 'array',
    items: { type: 'integer' },
    description:
      'The numbers of all pieces whose content this step carries: first those of its instruction, then those of its notes.',
  },
  elsewhere: {
    type: 'array',
    items: { type: 'integer' },
    description: 'The numbers of the pieces whose content stands beside the steps: in another field of the document.',
  },
});

export const PIECES_RULE =
  '- Each piece of the input begins with its number, such as {12}. Name each number where the content of its piece stands: in the list "from" of its step, or of several, and in "elsewhere" when it stands beside the steps. "from" begins with the piece that tells the instruction itself; those that stand in the notes follow. A number that you list nowhere tells that you left its content out: there should be none. Never copy the numbers into a text, and keep every figure, code and address as it is written.';

type Naming = Pick<ReadStep, 'from'>;

/** What the model wrote beside its steps, and the pieces that it named for it. */
export interface Elsewhere {
  text: string;
  pieces: readonly number[];
}

export interface LeftOut {
  /** From 1. */
  piece: number;
  /** The place of the step after which it stood; -1 before all. A named piece belongs to the step that names it. */
  step: number;
  isNamed: boolean;
}

/** Figures, codes, addresses and the markers of pictures are the same in every language. */
const SAME_EVERYWHERE =
  /\[SCREENSHOT \d+\]|(?<![^\s(<"“„«])[^\s(<"“„«]+(?:@|:\/\/)\S*[^\s.,;:!?)>\]"”“’»]|\d+(?:[.,:'’\u00a0\u202f]\d+)*/g;
/** "1,000" in one language is "1.000" in another, "09" may become "9", and "15 Uhr" is "15:00". */
const plainFigure = (found: string) =>
  /^\d/.test(found) && !/[@/]/.test(found)
    ? found
        .replace(/[.,:]00$/, '')
        .replace(/\D+/g, '')
        .replace(/^0+(?=\d)/, '')
    : found;
const figuresIn = (text: string) => (text.match(SAME_EVERYWHERE) ?? []).map(plainFigure);

const NOTHING: ModelStep = { instruction: '', notes: '', image_caption: '' };
export const textOf = ({ instruction, notes, image_caption }: ModelStep): string =>
  `${instruction}\n${notes}\n${image_caption}`;

/** The piece at which a step stands in the source: it names first what its instruction says. */
export const pieceAt = ({ from }: Naming): number => from[0] ?? 0;

/** In the order of the source: the pieces that nobody names, and the named ones whose figures stand nowhere. */
export function leftOut(
  pieces: readonly string[],
  steps: readonly (ModelStep & Naming)[],
  elsewhere: Elsewhere = { text: '', pieces: [] },
): LeftOut[] {
  const beside = new Set(elsewhere.pieces);
  const besideFigures = new Set(figuresIn(elsewhere.text));
  const namedBy = new Map<number, number[]>();
  for (const [at, step] of steps.entries()) {
    // A step without words carries nothing, whatever it names.
    for (const piece of textOf(step).trim() === '' ? [] : step.from) {
      const own = namedBy.get(piece);
      if (own) own.push(at);
      else namedBy.set(piece, [at]);
    }
  }
  const stepAt = new Map(steps.map((step, at) => [pieceAt(step), at]));
  const figuresOf = new Map<number, Set<string>>();
  function says(step: number, figure: string): boolean {
    const figures = figuresOf.get(step) ?? new Set(figuresIn(textOf(steps[step] ?? NOTHING)));
    figuresOf.set(step, figures);
    return figures.has(figure);
  }
  let here = -1;
  return pieces.flatMap((text, at): LeftOut[] => {
    const piece = at + 1;
    here = stepAt.get(piece) ?? here;
    const own = namedBy.get(piece);
    if (!own && !beside.has(piece)) return [{ piece, step: here, isNamed: false }];
    const isSaid = (figure: string) => besideFigures.has(figure) || own?.some((step) => says(step, figure));
    return figuresIn(text).every(isSaid) ? [] : [{ piece, step: own?.[0] ?? -1, isNamed: true }];
  });
}

/** An answer without numbers is asked for them once, by themselves. */
export const forNumbers = (source: string, steps: readonly ModelStep[]) => ({
  system: `You are told a text, whose pieces are numbered, and the steps that were written from it. Tell from which pieces each step was written.

${PIECES_RULE}
- Reply with valid JSON alone, such as {"steps": [{"step_number": 1, "from": [2, 3]}], "elsewhere": [1]}.`,
  content: `THE TEXT:
${source}

THE STEPS:
${steps.map((step, at) => `${at + 1}. ${textOf(step).replace(/\s+/g, ' ').trim()}`).join('\n')}`,
});

/** The SOP with the numbers that were asked for by themselves. */
export function withNumbers(sop: ModelSop, answer: unknown): ModelSop {
  const { steps: numbered, elsewhere } = readModelSop(answer);
  const from = new Map(numbered?.map((step, at) => [step.number ?? at + 1, step.from]));
  const steps = sop.steps?.map((step, at) => ({ ...step, from: from.get(at + 1) ?? step.from })) ?? null;
  return { ...sop, steps, elsewhere: [...sop.elsewhere, ...elsewhere] };
}
