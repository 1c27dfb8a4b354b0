// Who changed the process, when and how. Newest first.

import { ChevronRight } from 'lucide-react';
import { useEffect, useRef } from 'react';
import type { ProcessHistoryEntry } from '../../../shared/process.ts';
import { historyTime } from '../../rules/dates.ts';
import { Chip } from '../../ui/Badges.tsx';
import { IconButton } from '../../ui/Button.tsx';
import { classes } from '../../ui/classes.ts';
import './ProcessHistoryRail.css';

/**
 * Lists the history of a process with the newest entry on top. The rail takes the focus when it
 * appears and hands it back when it goes; the parent decides whether it stands beside the panes or
 * over them.
 */
interface ProcessHistoryRailProps {
  history: ProcessHistoryEntry[];
  /** Beside the panes, not over them. */
  beside: boolean;
  onClose(): void;
}

export function ProcessHistoryRail({ history, beside, onClose }: ProcessHistoryRailProps) {
  // Over the panes it covers the button that opened it.
  const close = useRef<HTMLButtonElement>(null);
  // Runs once per mount, or a later render would pull the focus back to the close button. On
  // leaving, the opener gets the focus only if it fell to the body; a user who has moved on keeps
  // their place.
  useEffect(() => {
    const opener = document.activeElement;
    close.current?.focus();
    return () => {
      if (opener instanceof HTMLElement && document.activeElement === document.body) opener.focus();
    };
  }, []);
  // Keys are given before the list is reversed. Three entries show as 2, 1, 0, and a fourth comes
  // on top as 3 without changing the others' keys.
  return (
    <aside className={classes('process-history', !beside && 'process-history-over')} aria-label="History">
      <header>
        <h2 className="grow">History{history.length > 0 && <span className="faint"> · {history.length}</span>}</h2>
        <IconButton ref={close} icon={ChevronRight} label="Close History" title="Close" onClick={onClose} />
      </header>
      {history.length === 0 && <p className="muted">No history yet.</p>}
      <ol>{history.map((entry, index) => <Entry key={index} {...entry} />).reverse()}</ol>
    </aside>
  );
}

function Entry({ kind, at, author, changes }: ProcessHistoryEntry) {
  const created = kind === 'created';
  return (
    <li>
      <div>
        <Chip tone={created ? 'marker' : undefined}>{created ? 'Created' : 'Edited'}</Chip>
        <time>{historyTime(at)}</time>
      </div>
      {author && <p className="muted">by {author}</p>}
      {created || changes.length === 0 ? (
        <p>{created ? 'Created this process' : 'Saved with no changes'}</p>
      ) : (
        <ul>
          {changes.map((line, index) => (
            <li key={index}>{line}</li>
          ))}
        </ul>
      )}
    </li>
  );
}
