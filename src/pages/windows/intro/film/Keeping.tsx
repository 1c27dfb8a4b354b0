// The end of the film: the SOP takes its place in the library, and goes out to the next person.

import { IN_LIBRARY } from './Guide.tsx';
import { fade, inOut, Part, travel } from './motion.tsx';
import { Box } from './pieces.tsx';

/**
 * The order sets both the place from left to right and the turn in which each one fans out.
 */
const FORMATS = [
  { name: 'PDF', sign: '↗' },
  { name: 'WORD', sign: 'W' },
  { name: 'WEB', sign: '</>' },
];

/**
 * The size matches the sheet's once that has shrunk into the library: 440 at scale 0.42 is about
 * 185.
 */
function OtherSop({ x }: { x: number }) {
  return (
    <Part x={x} y={IN_LIBRARY.y}>
      <Box w={185} h={185} r={3} />
      <path className="heading" d="M-72-64h92" />
      {[-28, 14, 56].map((y) => (
        <Part key={y} y={y}>
          <rect className="soft" x="-76" y="-15" width="44" height="30" rx="3" />
          <path className="words" d="M-18-6h84M-18 7h52" />
        </Part>
      ))}
    </Part>
  );
}

/**
 * Draws all of the library but the SOP itself. The place at x 290 is left empty for the sheet,
 * which `Sheet` moves there; the neighbours follow at steps of 210. The panel has faded in by
 * 27.8, just as the sheet sets off, and the note on versions comes while it is on its way.
 */
export function Library({ t }: { t: number }) {
  return (
    <>
      <Part opacity={inOut(t, [27.1, 27.8], [31, 31.8])}>
        <rect className="panel" x="166" y="76" width="668" height="322" rx="14" />
        <text className="label from-left" x="198" y="114">
          YOUR LIBRARY
        </text>
        <Part x={758} y={109}>
          <Box w={88} h={26} r={6} className="soft" />
          <path className="line" d="M-33 5v-11h5l2 3h8v8z" />
          <text className="label strong" x="11" y="4">
            YOURS
          </text>
        </Part>
        <OtherSop x={500} />
        <OtherSop x={710} />
      </Part>
      <Part x={208} y={364} opacity={inOut(t, [28.2, 29], [31, 31.5])}>
        <circle className="marker" r="6" />
        <text className="key from-left" x="14" y="5">
          v2
        </text>
        <path className="dashed" d="M42 0h38" />
        <circle className="paper" cx="94" r="5" />
        <text className="small from-left" x="108" y="5">
          v1 kept
        </text>
      </Part>
    </>
  );
}

/**
 * Runs from left to right: the formats, the arrow, then the person who receives them. It starts at
 * 32, when the sheet has almost reached its place on the left, whose right edge is then near 289;
 * the first format comes to rest with its left edge at 324.
 */
export function Sharing({ t }: { t: number }) {
  return (
    <>
      <Part opacity={fade(t, 32, 32.4)}>
        {FORMATS.map(({ name, sign }, at) => {
          // Each format starts 0.35 seconds after the one before: 32, 32.35 and 32.7, the last
          // arriving at 33.9. They begin as a pile, turned by -7, 0 and 7 degrees, and end upright
          // at x 380, 508 and 636, because a goal without a turn means 0.
          const fanned = fade(t, 32 + 0.35 * at, 33.2 + 0.35 * at);
          return (
            <Part
              key={name}
              {...travel({ x: 390, y: 240, turn: 7 * (at - 1) }, [{ x: 380 + 128 * at, y: 240 }, fanned])}
            >
              <Box w={112} h={144} r={5} />
              <circle className="soft" cy="-18" r="29" />
              <text className="sign" y="-10">
                {sign}
              </text>
              <text className="key" y="46">
                {name}
              </text>
            </Part>
          );
        })}
      </Part>
      <Part opacity={fade(t, 33.3, 34.2)}>
        <path className="dashed" d="M716 240h72" />
        <path className="line" d="m784 233 7 7-7 7" />
      </Part>
      <Part x={872} y={240} opacity={fade(t, 33.2, 34.2)}>
        <circle className="marker" r="54" />
        <path className="on-marker-line" d="M-23 27a23 21 0 0 1 46 0M0-28a13 13 0 1 0 0 26 13 13 0 1 0 0-26" />
        <text className="label" y="84">
          THE NEXT PERSON
        </text>
      </Part>
    </>
  );
}
