import { useEffect, useState } from 'react';

/** False in a component's first drawing. What comes later is new to the eye, and may move in. */
export function useDrawnBefore(): boolean {
  const [isDrawn, setDrawn] = useState(false);
  useEffect(() => setDrawn(true), []);
  return isDrawn;
}
