// In which order a picture's lines are read on: a name may be broken over two lines, and a reader may take one line for two.

import type { TextLine } from '../../shared/reading.ts';

/** In heights of a line: how far apart two lines of one block stand at most, and two pieces of one line. */
const LINE_DISTANCE = { least: 0.5, most: 1.9 };
const PIECE_GAP = 1;
const HEIGHT_RATIO = 1.6;

const middleOf = ({ box: [, y, , h] }: TextLine) => y + h / 2;

function goesOnBelow(line: TextLine, other: TextLine): boolean {
  const [[ax, , aw, ah], [bx, , bw, bh]] = [line.box, other.box];
  const distance = (middleOf(other) - middleOf(line)) / Math.min(ah, bh);
  return (
    Math.max(ah, bh) <= HEIGHT_RATIO * Math.min(ah, bh) &&
    distance >= LINE_DISTANCE.least &&
    distance <= LINE_DISTANCE.most &&
    Math.min(ax + aw, bx + bw) > Math.max(ax, bx)
  );
}

function goesOnBeside(line: TextLine, other: TextLine): boolean {
  const [[ax, , aw, ah], [bx, , , bh]] = [line.box, other.box];
  const gap = bx - ax - aw;
  const height = Math.min(ah, bh);
  return bx > ax && Math.abs(gap) <= PIECE_GAP * height && Math.abs(middleOf(other) - middleOf(line)) < height / 2;
}

/** Each run begins with a line that goes on no other. */
function runsBy(lines: readonly TextLine[], goesOn: (line: TextLine, other: TextLine) => boolean): TextLine[][] {
  const next = new Map(lines.map((line) => [line, lines.find((other) => other !== line && goesOn(line, other))]));
  const followers = new Set(next.values());
  return lines
    .filter((line) => !followers.has(line))
    .map((first) => {
      const run: TextLine[] = [];
      for (let line: TextLine | undefined = first; line; line = next.get(line)) run.push(line);
      return run;
    });
}

/** Every line is in a run of lines under each other, and those that were read in pieces are also in a run of these. */
export function textRuns(lines: readonly TextLine[]): TextLine[][] {
  return [...runsBy(lines, goesOnBelow), ...runsBy(lines, goesOnBeside).filter((run) => run.length > 1)];
}
