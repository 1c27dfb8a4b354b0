import { useEffect, useState } from 'react';

/** What the main process announces, beginning with its answer; null until either has come. */
export function useAnnounced<View>(ask: () => Promise<View>, follow: (listener: (view: View) => void) => () => void) {
  const [view, setView] = useState<View | null>(null);
  useEffect(() => {
    // What was announced meanwhile is newer than this answer.
    ask().then(
      (answer) => setView((announced) => announced ?? answer),
      () => {},
    );
    return follow(setView);
  }, [ask, follow]);
  return view;
}
