// For what is worth telling only when it does not pass by itself within moments.

import { useEffect, useState } from 'react';
import { useApp } from './context.ts';

/** True once `holds` has been true for `ms` without a break. */
export function useHasLasted(holds: boolean, ms: number): boolean {
  const { clock } = useApp();
  const [hasLasted, setHasLasted] = useState(false);
  useEffect(() => {
    setHasLasted(false);
    return holds ? clock.after(ms, () => setHasLasted(true)) : undefined;
  }, [clock, holds, ms]);
  return holds && hasLasted;
}
