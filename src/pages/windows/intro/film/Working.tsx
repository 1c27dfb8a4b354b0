// The first half of the film: somebody hovers, captures and clicks three times, then submits.

import { actionAt } from '../script.ts';
import { fade, inOut, mix, Part, type Pose, progress, pulse, travel } from './motion.tsx';
import { Box, Brackets, Motif, TASK, TargetFrame, TaskContent } from './pieces.tsx';

export const WORK_AREA = Object.freeze({ x: 360, y: 210, scale: 1.35 });

/**
 * The click spot in the stage's coordinates: 360 + 56 × 1.35 = 435.6 and 210 + 28 × 1.35 = 247.8.
 * The cursor is drawn outside the work area's group, so the group's scale does not reach it and
 * has to be applied here.
 */
const TARGET = { x: WORK_AREA.x + TASK.target.x * WORK_AREA.scale, y: WORK_AREA.y + TASK.target.y * WORK_AREA.scale };
const SUBMIT = { x: 500, y: 370 };
/**
 * Shared by the button's dip and the cursor's, so that both happen at once. The dip is over at
 * 17.75, the moment the button starts to fade.
 */
const SUBMITTED_AT = 17.6;

/**
 * `pressed` runs from 0 to 1. The cap sinks by up to 3 towards an edge that stays at 4, so some of
 * the edge still shows when the key is fully down.
 */
function Key({ letter, x, pressed }: { letter: string; x: number; pressed: number }) {
  const isDown = pressed > 0.15;
  return (
    <Part x={x} y={438}>
      <Part y={4}>
        <Box w={104} h={36} className="edge" />
      </Part>
      <Part y={3 * pressed}>
        <Box w={104} h={36} className={isDown ? 'ink' : 'paper'} />
        <text className={isDown ? 'key on-ink' : 'key'} y="5">
          Ctrl + {letter}
        </text>
      </Part>
    </Part>
  );
}

/**
 * Shows one action at a time, whichever `actionAt` gives for this moment. Its motif fades in and
 * the frame marks the hover; at the click both give way to a tick, while a ring spreads from
 * radius 7.5 to 52.5 and fades.
 */
function Target({ t }: { t: number }) {
  const { from, hover, click, leaves, motif } = actionAt(t);
  const clicked = inOut(t, [click, click + 0.3], leaves);
  // This is 0 for all the time before the click, which alone would leave the ring fully visible;
  // hence the test of `t < click` where its opacity is set.
  const ring = progress(t, click, click + 0.5);
  return (
    <Part {...TASK.target}>
      <Part opacity={fade(t, from - 0.05, from + 0.25) * (1 - fade(t, click, click + 0.3))}>
        <Motif of={motif} />
      </Part>
      <Part opacity={inOut(t, [hover, hover + 0.25], [click, click + 0.2])}>
        <TargetFrame />
      </Part>
      <Part opacity={clicked}>
        <circle className="marker" r="24" />
        <path className="on-marker-line" d="m-10 1 7 7 13-15" />
      </Part>
      <Part opacity={t < click ? 0 : 1 - ring} scale={mix(0.25, 1.75, ring)}>
        <circle className="marker-line" r="30" />
      </Part>
    </Part>
  );
}

export function WorkArea({ t }: { t: number }) {
  const { capture, key } = actionAt(t);
  // Only the key that the current action uses moves. It is fully down 0.13 seconds after the
  // capture begins and up again 0.18 seconds later, in step with the flash.
  const pressed = (letter: string) => (letter === key ? pulse(t, capture + 0.13, 0.18) : 0);
  return (
    <>
      <Part opacity={1 - fade(t, 15, 16)}>
        <text className="label" x={WORK_AREA.x} y="34">
          YOUR EVERYDAY WORK
        </text>
        <Part {...WORK_AREA}>
          <Box w={TASK.width} h={TASK.height} />
          <TaskContent />
          <Target t={t} />
          <Part opacity={inOut(t, [capture - 0.08, capture + 0.06], [capture + 0.18, capture + 0.65])}>
            <Box w={TASK.width} h={TASK.height} className="flash" />
            <Brackets w={TASK.width + 14} h={TASK.height + 14} />
          </Part>
        </Part>
        <text className="label" x={WORK_AREA.x} y="406">
          CAPTURE SHORTCUT
        </text>
        <Key letter="D" x={WORK_AREA.x - 76} pressed={pressed('D')} />
        <text className="small" x={WORK_AREA.x} y="443">
          or
        </text>
        <Key letter="L" x={WORK_AREA.x + 76} pressed={pressed('L')} />
      </Part>
      <Part opacity={inOut(t, [2, 2.5], [15, 15.5])}>
        <path className="dashed" d="M648 210h54" />
        <path className="line" d="m698 203 7 7-7 7" />
      </Part>
    </>
  );
}

export function Submitting({ t }: { t: number }) {
  // In radians, from the top of the ellipse at 18 seconds and clockwise from there. The scene is
  // gone by 21.6, after 5.4 radians, so the dot does not quite complete a round.
  const angle = (t - 18) * 1.5;
  return (
    <>
      <Part {...SUBMIT} opacity={inOut(t, [15.5, 16.4], [17.75, 18.2])} scale={1 - 0.05 * pulse(t, SUBMITTED_AT, 0.15)}>
        <Box w={250} h={50} r={10} className="ink" />
        <text className="button-word on-ink" x="-14" y="6">
          Submit for processing
        </text>
        <path className="on-ink-line" d="M88 0h16M98-6l6 6-6 6" />
      </Part>
      <Part x={500} y={240} opacity={0.65 * inOut(t, [18, 18.8], [21, 21.6])}>
        <ellipse className="dashed" rx="470" ry="205" />
        <circle
          className="marker"
          r="7"
          cx={(470 * Math.sin(angle)).toFixed(2)}
          cy={(-205 * Math.cos(angle)).toFixed(2)}
        />
      </Part>
      <Part x={500} y={350} opacity={inOut(t, [18, 18.5], [21, 21.6])}>
        <circle className="rule" r="22" />
        <Part turn={120 * t}>
          <path className="marker-line" d="M0-22A22 22 0 0 1 22 0M0 22A22 22 0 0 1-22 0" />
        </Part>
        <path className="line" d="M-8 0h16M0-8v16" />
        <text className="label" y="50">
          PROCESSING YOUR CAPTURES
        </text>
      </Part>
    </>
  );
}

export function Cursor({ t }: { t: number }) {
  const at = ({ x, y }: Pose, right: number, down: number) => ({ x: x + right, y: y + down });
  const [onTarget, away] = [at(TARGET, 14, 10), at(TARGET, 120, 86)];
  // The legs must stay in order of time and must not overlap, as each sets out from where the last
  // one ended. Between actions the cursor moves off the target and back, so that each hover is
  // seen as a new one.
  const pose = travel(
    at(TARGET, -230, 96),
    [onTarget, fade(t, 0.5, 1.5)],
    [away, fade(t, 6.1, 7)],
    [onTarget, fade(t, 7, 8)],
    [away, fade(t, 11, 11.5)],
    [onTarget, fade(t, 11.5, 12.1)],
    [at(SUBMIT, 60, 10), fade(t, 16, 17.3)],
  );
  // Two dips added up: the scale falls to 0.86 just after a click and to 0.9 on submitting. The
  // cursor's tip is at its origin, so it stays on its spot while the rest shrinks.
  const squash = 0.14 * pulse(t, actionAt(t).click + 0.08, 0.16) + 0.1 * pulse(t, SUBMITTED_AT, 0.15);
  return (
    <Part {...pose} scale={1 - squash} opacity={inOut(t, [0.15, 0.6], [17.8, 18.2])}>
      <path className="cursor" d="M0 0v32l8-7 6 13 6-3-6-12h11z" />
    </Part>
  );
}
