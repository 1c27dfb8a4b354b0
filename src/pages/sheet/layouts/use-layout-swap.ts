// Changes a sheet's layout with each card gliding to its new place, and keeps the reader's place through it.

import { type RefObject, useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import { type ReadLayoutId, readLayoutId } from './read-layouts.ts';
import { anchorIndex, swapCellIndexes } from './swap-cells.ts';
import './use-layout-swap.css';

/** Without a graphics card the browser may need seconds to capture the cards. */
const LONGEST_SWAP_MS = 700;

const prefersReducedMotion = () => matchMedia('(prefers-reduced-motion: reduce)').matches;

const cardsIn = (steps: HTMLElement) => [...steps.querySelectorAll<HTMLElement>('.read-step')];
const boxOf = (element: Element) => element.getBoundingClientRect();

/** The returned function takes the names away again. */
function nameSwapCells(scroller: HTMLElement, steps: HTMLElement): () => void {
  const cards = cardsIn(steps);
  const indexes = swapCellIndexes(cards.map(boxOf), boxOf(scroller));
  function name(isNamed: boolean) {
    for (const index of indexes) {
      cards[index]?.style.setProperty('view-transition-name', isNamed ? `read-cell-${index}` : '');
      cards[index]?.style.setProperty('view-transition-class', isNamed ? 'read-cell' : '');
    }
  }
  name(true);
  return () => name(false);
}

function keepingPlace(scroller: HTMLElement, steps: HTMLElement, change: () => void) {
  const cards = cardsIn(steps);
  const anchor = cards[anchorIndex(cards.map(boxOf), boxOf(scroller))];
  const before = anchor && boxOf(anchor).top;
  flushSync(change);
  if (anchor && before !== undefined) scroller.scrollTop += boxOf(anchor).top - before;
}

/** `layout` and `stepsRef` go to `SopPage`; `scrollerRef` holds the element that scrolls it. */
export function useLayoutSwap(scrollerRef: RefObject<HTMLElement | null>, initial: unknown = 'standard') {
  const [layout, setLayout] = useState(readLayoutId(initial));
  const stepsRef = useRef<HTMLDivElement>(null);
  const swap = useRef({ applied: layout, wanted: layout, isRunning: false }).current;

  async function run(next: ReadLayoutId, scroller: HTMLElement, steps: HTMLElement) {
    const apply = () => keepingPlace(scroller, steps, () => setLayout(next));
    if (prefersReducedMotion() || !document.body.matches('.polish')) return apply();
    const clearNames = nameSwapCells(scroller, steps);
    document.documentElement.style.setProperty('--swap-top', `${boxOf(scroller).top}px`);
    const transition = document.startViewTransition(apply);
    // One that is skipped, here or in a hidden window, still makes the change.
    const timer = setTimeout(() => transition.skipTransition(), LONGEST_SWAP_MS);
    await Promise.allSettled([transition.ready, transition.finished]);
    clearTimeout(timer);
    clearNames();
  }

  /** Of the layouts asked for during a transition, only the last follows it. */
  async function swapLayout(next: ReadLayoutId) {
    swap.wanted = next;
    if (swap.isRunning) return;
    swap.isRunning = true;
    while (swap.applied !== swap.wanted) {
      swap.applied = swap.wanted;
      if (scrollerRef.current && stepsRef.current) await run(swap.applied, scrollerRef.current, stepsRef.current);
      else setLayout(swap.applied);
    }
    swap.isRunning = false;
  }

  return { layout, swapLayout, stepsRef };
}
