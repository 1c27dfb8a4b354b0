// The scrolling desk under the sheet. Editing makes the page longer and reading shorter again;
// the step at the top of the window stays where it is through both.

import { Component, createRef, type ReactNode } from 'react';

interface DeskProps {
  editing: boolean;
  children: ReactNode;
}

/** The steps in view, each with its distance from the window's top. */
type Place = { stepId: string | undefined; top: number }[];

const AT_THE_TOP_PX = 4;

const rowsOf = (desk: HTMLElement) => [...desk.querySelectorAll<HTMLElement>('[data-step-id]')];

// A class, since only a class can measure the old page just before the new one replaces it.
export class Desk extends Component<DeskProps, object, Place> {
  private readonly desk = createRef<HTMLDivElement>();

  override componentDidMount() {
    this.takeStrayFocus();
  }

  override getSnapshotBeforeUpdate(before: DeskProps): Place {
    const desk = this.desk.current;
    if (!desk || before.editing === this.props.editing || desk.scrollTop < AT_THE_TOP_PX) return [];
    const edge = desk.getBoundingClientRect().top;
    const rows = rowsOf(desk).map((row) => ({ stepId: row.dataset.stepId, top: row.getBoundingClientRect().top }));
    const cutOff = rows.findLastIndex(({ top }) => top <= edge);
    return rows.slice(Math.max(0, cutOff));
  }

  override componentDidUpdate(before: DeskProps, _state: object, place: Place) {
    const desk = this.desk.current;
    if (!desk || before.editing === this.props.editing) return;
    this.takeStrayFocus();
    const rows = new Map(rowsOf(desk).map((row) => [row.dataset.stepId, row]));
    // Cancel can take steps away again: then the next one that is still there counts.
    const anchor = place.find(({ stepId }) => rows.has(stepId));
    const row = anchor && rows.get(anchor.stepId);
    if (anchor && row) desk.scrollTop += row.getBoundingClientRect().top - anchor.top;
  }

  /** So that Space and the arrow keys scroll at once. A field or button of this screen keeps the focus. */
  private takeStrayFocus() {
    if (!document.activeElement?.closest('.sop-screen, dialog')) this.desk.current?.focus({ preventScroll: true });
  }

  override render() {
    return (
      <div className="sop-desk" ref={this.desk} tabIndex={-1}>
        {this.props.children}
      </div>
    );
  }
}
