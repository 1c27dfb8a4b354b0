import type { ReactNode } from 'react';
import './Spinner.css';

/** The turning ring. It never stands without words. */
export function Spinner() {
  return <span className="spinner" aria-hidden />;
}

/** A ring and a sentence in the middle of its area. A wait that ends at once never shows. */
export function Loading({ children = 'Loading…' }: { children?: ReactNode }) {
  return (
    <div className="loading" role="status">
      <Spinner />
      {children}
    </div>
  );
}
