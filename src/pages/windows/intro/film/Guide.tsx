// The three screenshots, from their capture to their rows, and the SOP that they become.

import { ACTIONS, type Action } from '../script.ts';
import { fade, inOut, mix, Part, travel } from './motion.tsx';
import { Box, Brackets, Disc, Motif, TASK, TargetFrame, TaskContent } from './pieces.tsx';
import { WORK_AREA } from './Working.tsx';

const CROPPED = Object.freeze({ width: 200, height: 145 });
const TILTS = [-4, 2, 5];
/**
 * In the sheet's own units, from its middle. A cropped picture at scale 0.56 is 112 wide and so
 * spans -180 to -68, clear of the step's text, which begins at -48.
 */
const PICTURE_X = -124;

export const IN_LIBRARY = Object.freeze({ x: 290, y: 236, scale: 0.42 });

/**
 * Gives -78, 26 and 130. The spacing of 104 is also that of the rules, each 52 below its row's
 * middle.
 */
const rowY = (at: number) => -78 + 104 * at;
/**
 * The rows begin at 21, 21.65 and 22.3 seconds. A row and its screenshot both take their start
 * from here, so they arrive together.
 */
const rowStart = (at: number) => 21 + 0.65 * at;

/**
 * The sheet stands in the middle until 27.8, shrinks into the library by 30, and from 31.15 moves
 * left to make room for the export formats.
 */
const sheetPose = (t: number) =>
  travel({ x: 500, y: 240 }, [IN_LIBRARY, fade(t, 27.8, 30)], [{ x: 166, y: 240, scale: 0.56 }, fade(t, 31.15, 32.3)]);

function StepRow({ t, at, step }: { t: number; at: number; step: string }) {
  // The row fades in first; a second after its start the inner `svg` widens from 0 to 240. It
  // clips what lies outside it, so the words appear from left to right as if written.
  const start = rowStart(at);
  return (
    <Part y={rowY(at)} opacity={fade(t, start, start + 1.2)}>
      <path className="rule" d="M-188 52h376" />
      <svg x="-48" y="-30" height="60" width={(240 * fade(t, start + 1, start + 2.25)).toFixed(2)} aria-hidden>
        <text className="step" y="24">
          {step}
        </text>
        <path className="words" d="M3 44h130" />
      </svg>
    </Part>
  );
}

export function Sheet({ t }: { t: number }) {
  return (
    <Part {...sheetPose(t)} opacity={fade(t, 20.8, 21.5)}>
      <Box w={440} h={440} r={5} />
      <text className="label from-left" x="-188" y="-182">
        STANDARD OPERATING PROCEDURE
      </text>
      <text className="title" x="-188" y="-148">
        How it gets done.
      </text>
      <path className="line" d="M-188-130h376" />
      {ACTIONS.map(({ step }, at) => (
        <StepRow key={step} t={t} at={at} step={step} />
      ))}
      <text className="label from-left" x="-188" y="206">
        OSTREL
      </text>
    </Part>
  );
}

export function VersionBadge({ t }: { t: number }) {
  // Follows the sheet's upper right corner through its moves. The offset shrinks with the sheet
  // but the badge keeps its size, so it stays readable in the library.
  const { x, y, scale } = sheetPose(t);
  return (
    <Part x={x + 205 * scale} y={y - 214 * scale} opacity={inOut(t, [26.3, 26.8], [31, 31.5])}>
      <Box w={t < 27.4 ? 44 : 62} h={28} r={14} className="marker" />
      <text className="disc-number" y="4.700">
        {t < 27.4 ? 'v1' : 'v2 ✓'}
      </text>
    </Part>
  );
}

function screenshotPose(t: number, at: number, capture: number) {
  const sheet = sheetPose(t);
  const inRow = {
    x: sheet.x + PICTURE_X * sheet.scale,
    y: sheet.y + rowY(at) * sheet.scale,
    scale: 0.56 * sheet.scale,
  };
  // Legs are in order of time, each starting from where the ones before have led: beside the work
  // area, fanned out, in line for the crop, then into the row. The last goal moves with the sheet,
  // so once its share is 1 the screenshot stays fixed to its row.
  return travel(
    WORK_AREA,
    [{ x: 826, y: 104 + 134 * at, scale: 0.48 }, fade(t, capture, capture + 0.95)],
    [{ x: 230 + 270 * at, y: 205, scale: 0.6, turn: TILTS[at] }, fade(t, 15.1, 16.6)],
    [{ x: 250 + 250 * at, y: 205, scale: 1.02 }, fade(t, 19, 20.2)],
    [inRow, fade(t, rowStart(at), rowStart(at) + 1.2)],
  );
}

export function Screenshot({ t, at, action: { capture, motif } }: { t: number; at: number; action: Action }) {
  const crop = fade(t, 19, 20.2);
  const [w, h] = [mix(TASK.width, CROPPED.width, crop), mix(TASK.height, CROPPED.height, crop)];
  // The view box has the size of the picture itself, so the crop cuts and does not shrink. It goes
  // from -200, -117.5 and 400 by 235, the whole window, to -44, -44.5 and 200 by 145, with the
  // target in the middle.
  const seen = [TASK.target.x * crop - w / 2, TASK.target.y * crop - h / 2, w, h].map((value) => value.toFixed(2));
  return (
    <Part {...screenshotPose(t, at, capture)} opacity={fade(t, capture, capture + 0.13)}>
      <Box w={w} h={h} />
      <svg x={-w / 2} y={-h / 2} width={w} height={h} viewBox={seen.join(' ')} aria-hidden>
        <TaskContent />
        <Part {...TASK.target}>
          <Motif of={motif} />
          <TargetFrame />
        </Part>
      </svg>
      <Part opacity={inOut(t, [18.9, 19.25], [20.4, 20.8])}>
        <Brackets w={w + 18} h={h + 18} />
      </Part>
      <Part x={4 - w / 2} y={4 - h / 2} scale={mix(2, 1.45, crop)}>
        <Disc>{at + 1}</Disc>
      </Part>
    </Part>
  );
}
