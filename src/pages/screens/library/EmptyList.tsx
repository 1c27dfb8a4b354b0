// What stands in place of the items when there are none.

import { Image } from 'lucide-react';
import type { LibraryFilters } from '../../rules/library-items.ts';
import { Fact, SheetFacts, SheetNote, SheetTitle, StepRow } from '../../sheet/Sheet.tsx';
import { Icon } from '../../ui/Icon.tsx';

/**
 * Draws the two empty states of the library: a line worded by the type filter when a search finds
 * nothing, and a mock document sheet for a folder without content. The sheet's facts and steps are
 * decoration hidden from assistive technology, so its title and note carry the meaning.
 */
const NO_MATCHES = { both: 'No matching documents', sops: 'No SOPs match', processes: 'No processes here yet' };

export function NoMatches({ type }: Pick<LibraryFilters, 'type'>) {
  return <p className="library-no-matches muted">{NO_MATCHES[type]}</p>;
}

/** A blank sheet: what the first SOP will look like. */
export function EmptyFolder({ isRoot, mayCreate }: { isRoot: boolean; mayCreate: boolean }) {
  // The title tells an empty library from an empty folder, and the hint about adding a folder
  // appears only to those who may create. Of the four mock steps, just the first shows a picture
  // icon.
  return (
    <div className="sheet library-blank">
      <SheetTitle>{isRoot ? 'No documents yet' : 'This folder and its subfolders are empty'}</SheetTitle>
      <div aria-hidden>
        <SheetFacts>
          {['Author', 'Dept', 'Created', 'Version'].map((label) => (
            <Fact key={label} label={label} />
          ))}
        </SheetFacts>
      </div>
      {mayCreate && <SheetNote>Right-click here to add a folder.</SheetNote>}
      <div className="library-blank-steps" aria-hidden>
        {[1, 2, 3, 4].map((number) => (
          <StepRow key={number} number={number} picture={<span>{number === 1 && <Icon of={Image} size={22} />}</span>}>
            <i />
            <i />
            <i />
          </StepRow>
        ))}
      </div>
    </div>
  );
}
