// The pairs, most alike first. Only the rows in view exist.

import { FileText } from 'lucide-react';
import { type ReactNode, useRef, useState } from 'react';
import type { AuditPair } from '../../../shared/requests/duplicates.ts';
import { similarityPercent } from '../../rules/duplicates/queue.ts';
import { BlurredText } from '../../sheet/BlurredText.tsx';
import { classes } from '../../ui/classes.ts';
import { Icon } from '../../ui/Icon.tsx';
import { useVirtualRows } from '../../ui/use-virtual-rows.ts';
import './PairQueue.css';

/**
 * The list scrolls in its own element, and useVirtualRows works out from the count and the fixed
 * row height which rows to render and where. The notes lie in the same scroller, so they move away
 * with the rows. A click hands the whole pair up, and the selection comes back as a key, which is
 * matched against the pairs on each render.
 */
interface PairQueueProps {
  pairs: readonly AuditPair[];
  thumbs: Record<string, string>;
  selectedKey: string | null;
  onSelect(pair: AuditPair): void;
  /** The sentences above the rows. */
  children: ReactNode;
}

/**
 * The virtual list counts with this height and each row is given it as its style. Both must agree,
 * or the rows would overlap or leave gaps.
 */
const heightOf = () => 78;
/**
 * Compared with the percentage that is shown, so 88% is marked as strong and 87% is not.
 */
const STRONG_FROM_PERCENT = 88;

export function PairQueue({ pairs, thumbs, selectedKey, onSelect, children }: PairQueueProps) {
  const scroller = useRef<HTMLDivElement>(null);
  // This is -1 when the selected pair is not among the visible ones, and then no row is marked,
  // since no index equals it.
  const pinned = pairs.findIndex(({ pairKey }) => pairKey === selectedKey);
  const { list, height, rows } = useVirtualRows<HTMLUListElement>({ scroller, count: pairs.length, heightOf, pinned });
  // Because only some rows exist in the page, each states its place and the full count for screen
  // readers: index 0 of 200 pairs is read as 1 of 200.
  return (
    <div className="dups-list" ref={scroller}>
      <div className="dups-notes">{children}</div>
      <ul className="dups-pairs" ref={list} style={{ height }}>
        {rows.map(({ index, top }) => {
          // An index beyond the end of the pairs gives undefined, and nothing is drawn for it.
          const pair = pairs[index];
          return (
            pair && (
              <li
                key={pair.pairKey}
                style={{ top, height: heightOf() }}
                aria-posinset={index + 1}
                aria-setsize={pairs.length}
              >
                <AuditRow pair={pair} thumbs={thumbs} isSelected={index === pinned} onSelect={onSelect} />
              </li>
            )
          );
        })}
      </ul>
    </div>
  );
}

type AuditRowProps = Pick<PairQueueProps, 'thumbs' | 'onSelect'> & { pair: AuditPair; isSelected: boolean };

/**
 * The authors are left out only when both are missing; if one is, a dash stands in its place so
 * that it stays clear which side the other belongs to.
 */
function AuditRow({ pair, thumbs, isSelected, onSelect }: AuditRowProps) {
  const { a, b } = pair;
  const percent = similarityPercent(pair.score);
  return (
    <button type="button" className="dups-pair" aria-pressed={isSelected} onClick={() => onSelect(pair)}>
      <span className="dups-thumbs">
        <AuditThumb src={thumbs[a.id]} />
        <AuditThumb src={thumbs[b.id]} />
      </span>
      <span className="grow">
        <span className="dups-pair-title cut">
          <BlurredText text={a.title || 'Untitled'} />
        </span>
        <span className="dups-pair-title cut">
          <span className="faint"> ↔ </span>
          <BlurredText text={b.title || 'Untitled'} />
        </span>
        <span className="dups-pair-facts">
          <span className="grow cut">
            <span className={classes(percent >= STRONG_FROM_PERCENT && 'dups-strong')}>{percent}% similar</span>
            {(a.author || b.author) && ` · ${a.author || '—'} & ${b.author || '—'}`}
          </span>
          {isSelected ? 'Open' : 'Review'}
        </span>
      </span>
    </button>
  );
}

function AuditThumb({ src }: { src: string | undefined }) {
  // Keeps the address that failed, not just the fact, so a new picture for the same row is tried
  // again while the broken one stays replaced by the icon.
  const [failedSrc, setFailedSrc] = useState<string>();
  return (
    <span className="dups-thumb">
      {src && src !== failedSrc ? (
        <img src={src} alt="" onError={() => setFailedSrc(src)} />
      ) : (
        <Icon of={FileText} size={14} />
      )}
    </span>
  );
}
