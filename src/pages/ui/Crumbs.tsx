import { Fragment } from 'react';
import './Crumbs.css';

interface CrumbsProps {
  /** Its name for screen readers. */
  label: string;
  rootName: string;
  /** The current folder, with "/" between folders; '' is the root. */
  rel: string;
  onNavigate(rel: string): void;
}

/** The way from the library's root to a folder. */
export function Crumbs({ label, rootName, rel, onNavigate }: CrumbsProps) {
  const names = rel.split('/').filter(Boolean);
  const crumbs = [rootName, ...names].map((name, depth) => ({ name, rel: names.slice(0, depth).join('/') }));
  return (
    <nav className="crumbs" aria-label={label}>
      {crumbs.map((crumb, depth) => (
        <Fragment key={crumb.rel}>
          {depth > 0 && <span aria-hidden>›</span>}
          <button
            type="button"
            className="cut"
            title={crumb.name}
            disabled={depth === names.length}
            aria-current={depth === names.length ? 'location' : undefined}
            onClick={() => onNavigate(crumb.rel)}
          >
            {crumb.name}
          </button>
        </Fragment>
      ))}
    </nav>
  );
}
