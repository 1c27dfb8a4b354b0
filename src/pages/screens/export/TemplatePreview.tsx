// A thumbnail of each template: blocks for steps, with bars for their text and boxes for their pictures.

import type { ExportTemplate } from '../../../shared/export.ts';

type Box = [x: number, y: number, width: number, height: number];

interface Drawing {
  /** The corners of the steps. The boxes below are measured from there. */
  corners: [x: number, y: number][];
  size: [width: number, height: number];
  bars: Box[];
  picture: Box;
}

// biome-ignore format: a table
const DRAWINGS: Record<ExportTemplate, Drawing> = {
  standard: { corners: [[6, 6], [6, 41]], size: [88, 29], bars: [[5, 4, 34, 3]], picture: [5, 10, 78, 15] },
  'two-column': { corners: [[6, 6], [6, 28], [6, 50]], size: [88, 20], bars: [[5, 5, 30, 2.6], [5, 10, 22, 2.6]], picture: [44, 4, 39, 12] },
  quadrant: { corners: [[6, 6], [52, 6], [6, 40], [52, 40]], size: [42, 30], bars: [[4, 23, 24, 2.6]], picture: [4, 4, 34, 16] },
};

const rect = ([x, y, width, height]: Box) => ({ x, y, width, height });

export function TemplatePreview({ template }: { template: ExportTemplate }) {
  const { corners, size, bars, picture } = DRAWINGS[template];
  return (
    <svg className="template-preview" viewBox="0 0 100 76" aria-hidden="true">
      {corners.map((corner) => (
        <g key={corner.join()} transform={`translate(${corner.join(' ')})`}>
          <rect className="template-step" {...rect([0, 0, ...size])} rx={3} />
          {bars.map((bar, at) => (
            <rect key={bar.join()} className="template-bar" {...rect(bar)} rx={bar[3] / 2} opacity={at ? 0.6 : 1} />
          ))}
          <rect className="template-picture" {...rect(picture)} rx={2} />
        </g>
      ))}
    </svg>
  );
}
