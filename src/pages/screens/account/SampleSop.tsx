// Decoration beside the sign-in forms: a sheet that shows what Ostrel is for.

import { memo } from 'react';
import type { StepView } from '../../../shared/sop-view.ts';
import { Fact, SheetFacts, SheetHeading, SheetTitle, StepList, StepRow } from '../../sheet/Sheet.tsx';
import { StepImage } from '../../sheet/StepImage.tsx';
import portalDetail from './sample/portal-detail.png';
import portalList from './sample/portal-list.png';

/**
 * Draws a fixed two-step procedure with the same sheet parts that are imported from the sheet
 * folder, each step with a picture, a mark on it and this one shared crop. Nothing in it comes
 * from the user or the stores. The crop's numbers stay below 1 while the marks' run as high as
 * 60.5, so values cannot be copied from one to the other.
 */
const CROP = { x: 0.144, y: 0.103, width: 0.6, height: 0.6 };

/**
 * The order here gives the step numbers, and src doubles as the React key, so two steps must not
 * share a picture.
 */
const STEPS: (Pick<StepView, 'heading' | 'instruction' | 'annotations'> & { src: string })[] = [
  {
    heading: 'Find the batch',
    instruction: 'Open Batches and set the status filter to “Awaiting release”.',
    src: portalList,
    annotations: [{ type: 'arrow', x1: 57, y1: 41.5, x2: 48.6, y2: 35.4, color: 'red', size: 11 }],
  },
  {
    heading: 'Compare the results',
    instruction: 'Open the batch and compare each result with the sheet.',
    src: portalDetail,
    annotations: [{ type: 'rect', x: 60.5, y: 26, w: 10.5, h: 31, color: 'mint' }],
  },
];

/**
 * It takes no props, so memo keeps it from rendering again with each letter typed in the form
 * beside it. inert keeps focus and clicks out, and aria-hidden keeps it from screen readers.
 */
export const SampleSop = memo(function SampleSop() {
  return (
    <div className="sample-sop" inert aria-hidden>
      <div className="sheet">
        <SheetTitle>Release a finished batch in the quality portal</SheetTitle>
        <SheetFacts>
          <Fact label="Author">Ines Duarte</Fact>
          <Fact label="Dept">Laboratory</Fact>
          <Fact label="Created">September 4, 2025</Fact>
          <Fact label="Version">
            <span className="sheet-version">v2.4</span>
          </Fact>
        </SheetFacts>
        <SheetHeading>Procedure</SheetHeading>
        <StepList>
          {STEPS.map(({ heading, instruction, src, annotations }, index) => (
            <StepRow
              key={src}
              number={index + 1}
              heading={heading}
              picture={<StepImage src={src} number={index + 1} step={{ annotations, crop_hint: CROP }} />}
            >
              {instruction}
            </StepRow>
          ))}
        </StepList>
      </div>
    </div>
  );
});
