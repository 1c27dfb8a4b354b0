// A long list of which only the rows in view exist, and the one that is pinned: it may hold the focus, or be dragged.

import { defaultRangeExtractor, type Range, useVirtualizer } from '@tanstack/react-virtual';
import { type RefObject, useCallback, useEffect, useRef, useState } from 'react';

interface VirtualRows {
  /** What scrolls. It must be the list's offset parent, and may hold other things above the list. */
  scroller: RefObject<HTMLElement | null>;
  count: number;
  /** Give another function whenever a height changes. */
  heightOf(index: number): number;
  pinned: number;
}

/** The list takes `list` as its ref and `height`; each row is placed in it at its `top`. */
export function useVirtualRows<List extends HTMLElement>({ scroller, count, heightOf, pinned }: VirtualRows) {
  const list = useRef<List>(null);
  const [above, setAbove] = useState(0);
  useEffect(() => {
    const observer = new ResizeObserver(() => setAbove(list.current?.offsetTop ?? 0));
    for (const child of scroller.current?.children ?? []) observer.observe(child);
    return () => observer.disconnect();
  }, [scroller]);

  const virtualizer = useVirtualizer({
    count,
    overscan: 4,
    scrollMargin: above,
    getScrollElement: () => scroller.current,
    estimateSize: heightOf,
    // The sizes are worked out again whenever this function is a new one.
    getItemKey: useCallback((index: number) => `${index}:${heightOf(index)}`, [heightOf]),
    rangeExtractor: useCallback(
      (range: Range) => {
        const kept = pinned >= 0 && pinned < range.count ? [pinned] : [];
        return [...new Set([...defaultRangeExtractor(range), ...kept])].sort((a, b) => a - b);
      },
      [pinned],
    ),
  });
  const rows = virtualizer.getVirtualItems().map(({ index, start }) => ({ index, top: start - above }));
  return { list, height: virtualizer.getTotalSize(), rows };
}
