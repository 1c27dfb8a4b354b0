// The items as a grid of cards or a list of rows, of which only those in view exist.
// The whole is one stop for Tab; the arrow keys move a cursor inside it.

import {
  type ComponentProps,
  Fragment,
  type KeyboardEvent,
  type ReactNode,
  type RefObject,
  useCallback,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from 'react';
import { type LibraryItem, libraryItemKey } from '../../rules/library-items.ts';
import { useVirtualRows } from '../../ui/use-virtual-rows.ts';
import { indexAfterKey } from './grid-keys.ts';
import type { LibraryView } from './view-preference.ts';

const LAYOUT = Object.freeze({ gap: 12, minCardWidth: 220, rowHeight: { cards: 138, list: 38 } });

/** What an item's element must take to stand in its place. */
export type RowSlot = Pick<
  ComponentProps<'div'>,
  'ref' | 'style' | 'tabIndex' | 'onFocus' | 'aria-posinset' | 'aria-setsize'
>;

/** Where a list was scrolled to. It is noted here, and another list has a place of its own. */
export interface ListPlace {
  readonly listKey: string;
  firstInView: number;
}

interface VirtualLibraryViewProps {
  place: ListPlace;
  label: string;
  view: LibraryView;
  /** At least one. */
  items: LibraryItem[];
  selecting: boolean;
  drawItem(item: LibraryItem, slot: RowSlot): ReactNode;
}

export function VirtualLibraryView({ place, label, view, items, selecting, drawItem }: VirtualLibraryViewProps) {
  const scroller = useRef<HTMLDivElement>(null);
  const fitting = useCardColumns(scroller);
  const columns = view === 'cards' ? fitting : 1;
  const rowHeight = LAYOUT.rowHeight[view];
  const cursor = useCursor(items, place.listKey);
  const notePlace = useKeptPlace(scroller, place, columns, rowHeight);
  const { list, height, rows } = useVirtualRows<HTMLDivElement>({
    scroller,
    count: Math.ceil(items.length / columns),
    heightOf: useCallback(() => rowHeight, [rowHeight]),
    pinned: Math.floor(cursor.index / columns),
  });

  function onKeyDown(event: KeyboardEvent<HTMLElement>) {
    const rowsPerPage = Math.max(1, Math.floor(event.currentTarget.clientHeight / rowHeight));
    const next = indexAfterKey(event.key, cursor.index, { count: items.length, columns, rowsPerPage });
    if (next === null || event.altKey) return;
    event.preventDefault();
    cursor.focus(next);
  }

  // Items are not nested in rows, so that one keeps its element, and the focus, when the order or the width changes.
  const drawRow = ({ index: row, top }: { index: number; top: number }) =>
    items.slice(row * columns, (row + 1) * columns).map((item, column) => {
      const index = row * columns + column;
      const slot: RowSlot = {
        ref: index === cursor.index ? cursor.element : undefined,
        tabIndex: index === cursor.index ? 0 : -1,
        onFocus: () => cursor.place(index),
        'aria-posinset': index + 1,
        'aria-setsize': items.length,
        style: {
          top,
          left: `calc((100% + ${LAYOUT.gap}px) * ${column / columns})`,
          width: `calc((100% + ${LAYOUT.gap}px) / ${columns} - ${LAYOUT.gap}px)`,
        },
      };
      return <Fragment key={libraryItemKey(item)}>{drawItem(item, slot)}</Fragment>;
    });

  return (
    <div
      ref={scroller}
      className="library-scroller"
      role="listbox"
      aria-label={label}
      aria-multiselectable={selecting}
      onKeyDown={onKeyDown}
      onScroll={notePlace}
    >
      <div ref={list} style={{ height }}>
        {rows.flatMap(drawRow)}
      </div>
    </div>
  );
}

function useCardColumns(scroller: RefObject<HTMLElement | null>): number {
  const [columns, setColumns] = useState(1);
  useLayoutEffect(() => {
    const content = scroller.current?.firstElementChild;
    if (!content) return;
    const { gap, minCardWidth } = LAYOUT;
    const measure = () => setColumns(Math.max(1, Math.floor((content.clientWidth + gap) / (minCardWidth + gap))));
    measure();
    const observer = new ResizeObserver(measure);
    observer.observe(content);
    return () => observer.disconnect();
  }, [scroller]);
  return columns;
}

/** Keeps the first item in view there when the layout changes. The returned function hears every scroll. */
function useKeptPlace(scroller: RefObject<HTMLElement | null>, place: ListPlace, columns: number, rowHeight: number) {
  useLayoutEffect(() => {
    scroller.current?.scrollTo({ top: Math.floor(place.firstInView / columns) * rowHeight });
  }, [scroller, place, columns, rowHeight]);
  return () => {
    const row = Math.round((scroller.current?.scrollTop ?? 0) / rowHeight);
    if (row !== Math.floor(place.firstInView / columns)) place.firstInView = row * columns;
  };
}

/** The cursor follows its item through a new order. When the item goes, its successor takes over, focus and all. */
function useCursor(items: LibraryItem[], listKey: string) {
  const element = useRef<HTMLDivElement>(null);
  const [cursor, setCursor] = useState<{ listKey: string; key: string; index: number; moved: boolean } | null>(null);
  if (cursor && cursor.listKey !== listKey) setCursor(null);
  const found = useMemo(
    () => (cursor ? items.findIndex((item) => libraryItemKey(item) === cursor.key) : -1),
    [items, cursor],
  );
  const index = found >= 0 ? found : Math.min(cursor?.index ?? 0, items.length - 1);
  const isOrphaned = cursor !== null && found < 0;

  useLayoutEffect(() => {
    if (!cursor?.moved) return;
    element.current?.focus({ preventScroll: true });
    element.current?.scrollIntoView({ block: 'nearest' });
  }, [cursor]);
  useLayoutEffect(() => {
    if (isOrphaned && document.activeElement === document.body) element.current?.focus({ preventScroll: true });
  }, [isOrphaned]);

  function put(at: number, moved: boolean) {
    const item = items[at];
    if (item) setCursor({ listKey, key: libraryItemKey(item), index: at, moved });
  }
  return { element, index, place: (at: number) => put(at, false), focus: (at: number) => put(at, true) };
}
