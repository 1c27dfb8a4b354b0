// Two SOPs on one sheet: their heads, and a row for each pair of steps that belong together.

import { useId } from 'react';
import type { SopCard } from '../../../shared/requests/duplicates.ts';
import type { DocumentView, StepView } from '../../../shared/sop-view.ts';
import { formatShortDate } from '../../rules/dates.ts';
import { ALIGNMENT_MARKS, type AlignmentRow } from '../../rules/duplicates/align-steps.ts';
import { BlurredText } from '../../sheet/BlurredText.tsx';
import { stepPictureSource } from '../../sheet/picture.ts';
import { StepImage } from '../../sheet/StepImage.tsx';
import { Chip } from '../../ui/Badges.tsx';
import { classes } from '../../ui/classes.ts';
import './StepComparison.css';

/**
 * Draws two documents next to each other so they can be compared. SideHeaders gives each side a
 * head, and StepRows turns each alignment row into a left step, a mark and a right step, with
 * StepPeek drawing either step. No state is held here: which side is primary comes in through
 * props and goes out through onChange. SIDES sets the order of the heads, while StepRows writes a
 * before b itself, so the two orders must agree.
 */
const SIDES = ['a', 'b'] as const;
export type Side = (typeof SIDES)[number];
export const SIDE_LABELS = Object.freeze({ a: 'Document A', b: 'Document B' });

type Docs = Record<Side, DocumentView>;

interface SideHeadersProps {
  cards: Record<Side, SopCard>;
  docs: Docs;
  /** Null for a user who may not merge. */
  choice: { primary: Side; disabled: boolean; onChange(side: Side): void } | null;
}

/**
 * With a choice, the wrapper becomes a radio group and each head a label, so a click anywhere on a
 * head picks that side. With null, the spread adds no attributes and the heads are plain divs.
 */
export function SideHeaders({ cards, docs, choice }: SideHeadersProps) {
  // Both radios share this name, which makes the browser treat them as one group. Being unique per
  // instance, it keeps them apart from other radios on the page.
  const name = useId();
  const asGroup = choice && { role: 'radiogroup', 'aria-label': 'Which SOP stays as the primary after merging' };
  return (
    <div className="dup-sides" {...asGroup}>
      {SIDES.map((side) => {
        const [card, doc] = [cards[side], docs[side]];
        // An empty title falls through as well as a missing one, which ?? would not do.
        const title = card.title || doc.title || 'Untitled';
        // Here the document wins over the card, the reverse of title and author.
        const date = formatShortDate(doc.created_at || card.createdAt || '');
        const Head = choice ? 'label' : 'div';
        return (
          <Head key={side} className="dup-side">
            <span className="dup-side-label">
              {choice && (
                <input
                  type="radio"
                  name={name}
                  aria-label={`Keep “${title}” as the primary`}
                  checked={choice.primary === side}
                  disabled={choice.disabled}
                  onChange={() => choice.onChange(side)}
                />
              )}
              {SIDE_LABELS[side]}
              {choice?.primary === side && <Chip tone="marker">Primary</Chip>}
            </span>
            <b>
              <BlurredText text={title} />
            </b>
            <span>{[card.author || doc.author, date, `v${doc.version || '1.0'}`].filter(Boolean).join(' · ')}</span>
          </Head>
        );
      })}
    </div>
  );
}

/**
 * The key joins both indexes, so a row with one side missing still gets its own, such as "3
 * undefined". Each side's pictures take the stamp of their own document.
 */
export function StepRows({ rows, docs }: { rows: readonly AlignmentRow<StepView>[]; docs: Docs }) {
  return (
    <ol>
      {rows.map(({ kind, a, b }) => (
        <li key={`${a?.idx} ${b?.idx}`} className="dup-row" data-kind={kind}>
          <StepPeek step={a?.step} stamp={docs.a.updated_at} />
          <span
            className="dup-mark"
            role="img"
            title={ALIGNMENT_MARKS[kind].label}
            aria-label={ALIGNMENT_MARKS[kind].label}
          >
            {ALIGNMENT_MARKS[kind].glyph}
          </span>
          <StepPeek step={b?.step} stamp={docs.b.updated_at} />
        </li>
      ))}
    </ol>
  );
}

/**
 * A missing step still draws a paragraph, so the mark keeps something on both sides.
 */
function StepPeek({ step, stamp }: { step: StepView | undefined; stamp: string }) {
  if (!step) return <p className="dup-step dup-gap">no matching step</p>;
  // Step 7 shows as "07", 12 as "12" and a step without a number as "00"; section headers show
  // none.
  const number = step.step_number ?? 0;
  const src = stepPictureSource(step, stamp);
  return (
    <div className={classes('dup-step', step.is_section_header && 'dup-section')}>
      {!step.is_section_header && <span className="figure faint">{String(number).padStart(2, '0')}</span>}
      <div className="grow">
        <p>
          <BlurredText text={step.instruction} />
        </p>
        {step.notes && (
          <p className="muted">
            <BlurredText text={step.notes} />
          </p>
        )}
        {src && <StepImage src={src} step={step} number={number} />}
      </div>
    </div>
  );
}
