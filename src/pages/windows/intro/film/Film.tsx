// One moment of the film, from the back of the stage to its front.

import { ACTIONS } from '../script.ts';
import { Screenshot, Sheet, VersionBadge } from './Guide.tsx';
import { Library, Sharing } from './Keeping.tsx';
import { Cursor, Submitting, WorkArea } from './Working.tsx';
import './Film.css';

/**
 * SVG paints in document order, so the order here is the depth: the sheet lies over the library's
 * panel, the screenshots over the sheet's rows, and the cursor over everything. Every scene gets
 * the same time and decides for itself when it shows, so nothing is switched on or off here.
 */
export function Film({ t }: { t: number }) {
  return (
    <svg className="film" viewBox="0 0 1000 480" role="img" aria-label="From captured actions to a written guide">
      <desc>
        You hover over an action, capture the screen and click, three times over. Ostrel crops the screenshots, numbers
        them and writes a step for each. The finished SOP is kept with its versions and exported for the next person.
      </desc>
      <WorkArea t={t} />
      <Submitting t={t} />
      <Library t={t} />
      <Sharing t={t} />
      <Sheet t={t} />
      {ACTIONS.map((action, at) => (
        <Screenshot key={action.step} t={t} at={at} action={action} />
      ))}
      <VersionBadge t={t} />
      <Cursor t={t} />
    </svg>
  );
}
