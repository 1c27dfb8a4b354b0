// The pieces of a sheet, without content. Reading fills them with text and editing with fields,
// so that nothing moves when one turns into the other.

import { Lightbulb, TriangleAlert } from 'lucide-react';
import type { ReactNode, Ref } from 'react';
import { Disc } from '../ui/Badges.tsx';
import { classes } from '../ui/classes.ts';
import { Icon } from '../ui/Icon.tsx';
import type { ReadLayoutId } from './layouts/read-layouts.ts';
import './Sheet.css';

interface Filled {
  children?: ReactNode;
}

interface Row extends Filled {
  /**
   * Ends up as `data-step-id`, the attribute by which the scrolling desk finds its rows again
   * after a switch between reading and editing. A row without an id still scrolls with the rest,
   * but cannot be matched by id.
   */
  stepId?: string | undefined;
  /** Drawn last in the row; whoever brings tools places them. */
  tools?: ReactNode;
  className?: string;
}

export function SheetTitle({ children }: Filled) {
  return <h2 className="sheet-title">{children}</h2>;
}

export function SheetFacts({ children }: Filled) {
  return <dl className="sheet-facts">{children}</dl>;
}

/**
 * The div keeps a term and its value together, which HTML allows inside a `dl`, so a fact belongs
 * in `SheetFacts`.
 */
export function Fact({ label, children }: Filled & { label: string }) {
  return (
    <div>
      <dt>{label}</dt>
      <dd>{children}</dd>
    </div>
  );
}

export function Overview({ children }: Filled) {
  return <div className="sheet-overview">{children}</div>;
}

export function SheetHeading({ children }: Filled) {
  return <h3 className="sheet-heading">{children}</h3>;
}

export function SheetNote({ children }: Filled) {
  return <p className="sheet-note">{children}</p>;
}

/**
 * `useLayoutSwap` hands out both `layout` and the ref: it searches this element for cards to
 * measure before and after the change. Without a layout the attribute is left out.
 */
export function StepList({ layout, ref, children }: Filled & { layout?: ReadLayoutId; ref?: Ref<HTMLDivElement> }) {
  return (
    <div className="sheet-steps" data-layout={layout} ref={ref}>
      {children}
    </div>
  );
}

interface StepRowProps extends Row {
  number: number;
  heading?: ReactNode;
  tip?: ReactNode;
  /** Under the picture, not under the text. */
  tipLast?: boolean;
  picture?: ReactNode;
}

/**
 * The class `read-step` is more than styling: the layout swap collects its cards by it. The number
 * is hidden on the disc because the article's label already speaks it.
 */
export function StepRow({ number, stepId, heading, tip, tipLast, picture, tools, className, children }: StepRowProps) {
  // Built once and placed in one of two spots below. With no tip the icon goes too, so no empty
  // line is left.
  const tipLine = tip && (
    <div className="read-step-tip">
      <Icon of={Lightbulb} size={14} />
      <div>{tip}</div>
    </div>
  );
  return (
    <article className={classes('read-step', className)} data-step-id={stepId} aria-label={`Step ${number}`}>
      <Disc aria-hidden>{number}</Disc>
      <div className="read-step-text">
        {heading && <b className="read-step-heading">{heading}</b>}
        {children}
        {!tipLast && tipLine}
      </div>
      {picture && <div className="read-step-picture">{picture}</div>}
      {tipLast && tipLine}
      {tools}
    </article>
  );
}

/**
 * Carries a step id like a step, so the desk can hold its place by a section too. It lacks
 * `read-step`, so the layout swap neither anchors on it nor animates it.
 */
export function SectionRow({ stepId, tools, className, children }: Row) {
  return (
    <div className={classes('read-section', className)} data-step-id={stepId}>
      <h4>{children}</h4>
      {tools}
    </div>
  );
}

/**
 * `after` stands outside the list, since a `ul` may hold only list items. The title is both the
 * heading and the section's spoken name.
 */
export function Warnings({ title = 'Warnings', children, after }: Filled & { title?: string; after?: ReactNode }) {
  return (
    <section className="sheet-warnings" aria-label={title}>
      <SheetHeading>{title}</SheetHeading>
      <ul>{children}</ul>
      {after}
    </section>
  );
}

export function WarningRow({ tools, children }: Filled & { tools?: ReactNode }) {
  return (
    <li className="sheet-warning">
      <Icon of={TriangleAlert} />
      <div>{children}</div>
      {tools}
    </li>
  );
}
