// The filter by date created: a pill that says the range, and a popover in which it is set.

import { ChevronDown } from 'lucide-react';
import { useState } from 'react';
import { formatTightDate } from '../../rules/dates.ts';
import type { LibraryFilters } from '../../rules/library-items.ts';
import { Button } from '../../ui/Button.tsx';
import { classes } from '../../ui/classes.ts';
import { Field } from '../../ui/Field.tsx';
import { Icon } from '../../ui/Icon.tsx';
import { Popover } from '../../ui/Popover.tsx';

/**
 * Shows a range of creation dates on a pill button and edits it in a popover anchored to that
 * button. The caller owns the range: each field reports just its own end through onChange, and an
 * empty text leaves that end open. The chosen days also bound each other, the To day as the
 * maximum of From and the From day as the minimum of To. The only state held here is the anchor.
 */
type DateRange = Pick<LibraryFilters, 'dateFrom' | 'dateTo'>;

/** Without a limit the field takes years of six digits, which do not compare as texts. */
const LAST_DAY = '9999-12-31';

function rangeText({ dateFrom, dateTo }: DateRange): string {
  // Two ends give "a – b"; a lone start reads "From a" and a lone end "Until b". With neither, the
  // pill falls back to "Date".
  if (dateFrom && dateTo) return `${formatTightDate(dateFrom)} – ${formatTightDate(dateTo)}`;
  if (dateFrom) return `From ${formatTightDate(dateFrom)}`;
  return dateTo ? `Until ${formatTightDate(dateTo)}` : 'Date';
}

export function DateFilter({ range, onChange }: { range: DateRange; onChange(change: Partial<DateRange>): void }) {
  // Both the button the popover hangs from and the sign that it is open; null means closed, so a
  // second press on the pill closes it.
  const [anchor, setAnchor] = useState<HTMLElement | null>(null);
  const { dateFrom, dateTo } = range;
  // One end is enough to mark the pill as set and to enable clearing.
  const isSet = Boolean(dateFrom || dateTo);
  // Nothing is handed over on closing, since each change was reported as it was made.
  const close = () => setAnchor(null);
  return (
    <>
      <Button
        className={classes('library-date', isSet && 'library-date-set')}
        title="Filter by date created"
        aria-haspopup="dialog"
        aria-expanded={anchor !== null}
        onClick={(event) => setAnchor(anchor ? null : event.currentTarget)}
      >
        {rangeText(range)}
        <Icon of={ChevronDown} size={12} className="faint" />
      </Button>
      {anchor && (
        <Popover className="library-dates" label="Filter by created date range" anchor={anchor} onClose={close}>
          <Field
            type="date"
            label="From"
            max={dateTo || LAST_DAY}
            value={dateFrom}
            onChange={(date) => onChange({ dateFrom: date })}
          />
          <Field
            type="date"
            label="To"
            min={dateFrom}
            max={LAST_DAY}
            value={dateTo}
            onChange={(date) => onChange({ dateTo: date })}
          />
          <footer>
            <Button kind="quiet" size="small" disabled={!isSet} onClick={() => onChange({ dateFrom: '', dateTo: '' })}>
              Clear dates
            </Button>
            <Button size="small" onClick={close}>
              Done
            </Button>
          </footer>
        </Popover>
      )}
    </>
  );
}
